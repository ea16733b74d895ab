/*
 * Checks the requests that uploads make and the answers they accept, against a local service that
 * plays both the blob store and the launcher's own server. Each case scripts an answer, makes a
 * call, and then reads the error or the last request the service recorded. A multipart transfer
 * runs from create to part to complete, and the Multipart that create returns is handed to the
 * later calls.
 */
#include "uploads/blob_store.h"
#include "base/base64.h"
#include "base/clock.h"
#include "base/digest.h"
#include "json/read.h"
#include "support/folder.h"
#include "support/local_service.h"
#include <doctest/doctest.h>

using namespace uploads;

namespace {

// One byte more than two parts of 5 MiB (2 × 5,242,880 = 10,485,760), so the file has a third part
// of a single byte.
const Blob blob{"project-media/raw/a.upload", "video/mp4", 10'485'761};

// Matches blob member for member, so a test can spoil one member at a time. The member "more"
// shows that unknown ones are tolerated. The time is in milliseconds and taken at each call, one
// minute ahead.
json::Object rights() {
    return {{"pathname", blob.pathname}, {"maximumSizeInBytes", blob.size},
            {"allowedContentTypes", json::Array{blob.mime}}, {"addRandomSuffix", false}, {"allowOverwrite", false},
            {"validUntil", now_unix_ms() + 60'000}, {"more", 1}};
}

// The rights are encoded twice: their JSON in base64 follows "signature.", and the whole is put in
// base64 again behind the prefix and the store's name.
std::string token(const json::Object& rights, const std::string& store = "Store-1") {
    return "vercel_blob_client_" + store + "_" + base64("signature." + base64(json::compact(json::Value(rights))));
}

// The store with a file, and what it says to the next request.
struct StoreAtWork {
    // Members are made in the order of declaration, and these build on each other: the service
    // needs the folder's path, the client the service's endpoints, and sending the client. Another
    // order would use members that aren't made yet.
    TemporaryFolder folder;
    support::LocalService service{{.folder = folder.path}};
    net::Client client{service.endpoints()};
    const Sending sending{client, [] { return Result<>(); }};
    const BlobCredentials credentials{"token", "store"};
    files::File file;

    StoreAtWork() {
        write_text(folder / "film", "");
        // Growing the empty file fills it with zero bytes, which is why the body of part 3 is
        // expected to be one '\0'.
        std::filesystem::resize_file(folder / "film", blob.size);
        file = files::open(folder / "film").value();
    }
    // Creating, sending a part and completing all post to this address, so one script serves them
    // all. An answer stays in force until the next one replaces it.
    void says(std::string answer, int status = 200) {
        service.script("POST https://vercel.com/api/blob/mpu", {status, std::move(answer)});
    }
};

}

TEST_CASE("a token of the blob store is for one file, and not for long") {
    CHECK(check_client_token(token(rights()), blob)->store == "Store-1");
    // Near misses count as faults too: the right size as a floating-point number, the right type
    // beside a second one, and null where false is due.
    const std::pair<const char*, json::Value> faults[] = {
        {"pathname", "other"}, {"maximumSizeInBytes", blob.size + 1}, {"maximumSizeInBytes", double(blob.size)},
        {"allowedContentTypes", json::Array{"video/mp4", "video/webm"}}, {"addRandomSuffix", true},
        {"allowOverwrite", nullptr}, {"validUntil", now_unix_ms() - 1}};
    // Store names with a dot, with 65 letters or with none, then a token with something added at
    // the end or the start, and last two texts without the prefix.
    std::vector<std::string> tokens = {token(rights(), "a.b"), token(rights(), std::string(65, 'a')), token(rights(), ""),
                                       token(rights()) + "=", "x" + token(rights()), std::string(16'385, 'a'), ""};
    for (auto& [member, value] : faults) {
        auto wrong = rights();
        wrong[member] = value;
        tokens.push_back(token(wrong));
    }
    for (auto& wrong : tokens) {
        CAPTURE(wrong);
        CHECK(check_client_token(wrong, blob).error() ==
              "The upload service returned an invalid or mismatched client token.");
    }
}

TEST_CASE("the parts of a large file, as the blob store is asked and as it may answer") {
    StoreAtWork store;
    const auto create = [&] { return create_multipart(store.sending, store.credentials, blob); };
    // A reservation must have exactly the two members, so one too few and one too many get the
    // same sentence. An empty uploadId has the right shape but a bad value, and is told apart.
    const std::tuple<const char*, int, const char*> answers[] = {
        {R"({"uploadId":"u"})", 200, "The multipart reservation was not confirmed."},
        {R"({"uploadId":"u","key":"k","more":1})", 200, "The multipart reservation was not confirmed."},
        {R"({"uploadId":"","key":"k"})", 200, "The multipart reservation was invalid."},
        {"{", 200, "Could not confirm the private upload response. Retry the original transfer."},
        {"{}", 503, "Private storage returned HTTP 503. Retry this transfer; its original reservation is kept."}};
    for (auto& [answer, status, sentence] : answers) {
        store.says(answer, status);
        CHECK(create().error() == sentence);
    }
    // With its two quotes the answer has 65,537 bytes, one more than 64 KiB. It is valid JSON, so
    // only its length can be the reason for the refusal.
    store.says('"' + std::string(65'535, 'x') + '"');
    CHECK(create().error() == "The private upload response exceeded its limit.");
    // The key has a space, a slash and a tilde to show how it is escaped in the header: the first
    // two become %20 and %2F, and the tilde stays.
    store.says(R"({"uploadId":"u","key":"a b/c~"})");
    const auto multipart = create().value();

    const auto send = [&](std::uint32_t number) {
        return upload_multipart_part(store.sending, store.credentials, blob, multipart, number, store.file);
    };
    store.says(R"({"etag":"\"e\""})");
    CHECK(send(3).value() == Part{"\"e\"", 3});
    const auto asked = store.service.asked().back();
    CHECK(asked.body == std::string(1, '\0'));
    CHECK(asked.query == "pathname=project-media%2Fraw%2Fa.upload");
    CHECK(asked.header("x-mpu-key") == "a%20b%2Fc~");
    CHECK(asked.header("authorization") == "Bearer token");
    // Part 4 would begin past the end of the file. Part 27 would too, but gets another sentence,
    // so the number itself is judged before the file's extent.
    CHECK(send(4).error() == "The selected multipart part is outside this file.");
    CHECK(send(27).error() == "Choose the original multipart transfer.");
    store.says("{}");
    CHECK(send(1).error() == "The uploaded part was not confirmed.");

    const auto complete = [&](std::vector<Part> parts) {
        return complete_multipart(store.sending, store.credentials, blob, multipart, parts);
    };
    // Part numbers must run on from 1 without a gap, so 3 after 1 is refused.
    CHECK(complete({{"a", 1}, {"b", 3}}).error() == "Confirm each original upload part before completion.");
    // The "{}" scripted for the part still answers here, and it names no path.
    CHECK(complete({{"a", 1}}).error() == "The private upload path was not confirmed. Retry the original transfer.");
    store.says(R"({"pathname":"project-media/raw/a.upload"})");
    CHECK(complete({{"a", 1}}));
    CHECK(store.service.asked().back().body == R"([{"etag":"a","partNumber":1}])");
}

TEST_CASE("a build goes to the address that the service signed, and a profile's video to the service") {
    StoreAtWork store;
    // The blob's size decides how much is sent: 100 bytes of a file of more than 10 MiB.
    const Blob build{"builds/a.zip", "application/zip", 100};
    const std::string link = "https://vercel.com/signed?key=1";
    store.service.script("PUT https://vercel.com/signed", {200, R"({"pathname":"builds/a.zip"})"});
    CHECK(put_zip_to_link(store.sending, link, build, store.file));
    const auto asked = store.service.asked().back();
    CHECK(asked.body.size() == 100);
    // The signed link carries its own key, so the store's token must not travel with it.
    CHECK(asked.header("authorization").empty());
    CHECK(asked.header("content-type") == "application/zip");

    const RawStorage service{store.sending, "key", "session"};
    const char* unconfirmed = "The server could not confirm the private video upload.";
    // The text "true" is not the boolean true and confirms nothing.
    store.service.script("PUT /api/hub/profile-videos", {200, R"({"uploaded":"true"})"});
    CHECK(service.send_profile_video("v", store.file, 100).error() == unconfirmed);
    store.service.script("PUT /api/hub/profile-videos", {200, R"({"uploaded":true})"});
    CHECK(service.send_profile_video("v", store.file, 100));
}

TEST_CASE("a check that refuses ends a request in the middle of its body") {
    StoreAtWork store;
    int asked = 0;
    // The check is asked repeatedly while the body is sent, and the fifth answer refuses. The body
    // is large enough that this comes before its end. The caller sees the sentence about an
    // interrupted upload, not "stopped", and the service records no request because none was
    // completed.
    const Sending stopping{store.client, [&]() -> Result<> {
        if (++asked == 5) return fail("stopped");
        return {};
    }};
    CHECK(put_blob(stopping, store.credentials, blob, store.file).error() ==
          "Private upload was interrupted. Retry the original transfer to recover it.");
    CHECK(store.service.asked().empty());
}
