#include "creator.h"
#include "support/player.h"
#include "support/program.h"
#include "support/zip.h"

namespace {

using json::Object, json::Value;

// The route that hands out permission to upload. The cases script it to step in between reserving
// a build and sending its bytes.
const std::string token = "POST /api/marketplace/build-upload-token";

// A creator at the whole launcher, with a listing.
struct Publisher : Player {
    Value account_key;
    Object target;
    int keys = 0;

    // request() may already run among the initialisers, as it needs nothing but the base. change()
    // reads account_key and counts up keys, so the listing is saved in the body, when both are
    // set.
    Publisher() : Player(""), account_key(*request("account", Object()).find("accountKey")) {
        const Object document{{"title", "Paper Boats"}};
        const auto saved = change("listing-save", {{"spaceId", support::own_space.id}, {"spaceRevision", 1},
                                                   {"document", document}, {"evidence", Object()}});
        // The target repeats what the service now holds: a new listing at revision 1. The cases
        // change single members to make it disagree.
        target = {{"accountKey", account_key},
                  {"spaceId", support::own_space.id},
                  {"listingId", *saved.find("listingId")},
                  {"listingRevision", 1},
                  {"ownershipRevision", 1}};
    }
    Value call(std::string_view command, Object arguments) {
        return understand((*this)(command, json::compact(Value(std::move(arguments)))));
    }
    Value request(const char* action, Object data) {
        return call("marketplace_request", {{"action", action}, {"data", std::move(data)}});
    }
    // Adds the account and a fresh request key, so that two changes are never taken for one
    // request repeated. The number is padded to twelve digits, so the first key ends in
    // 000000000001. It stands apart from change() for the case that sends a change without waiting
    // for its answer.
    Object changing(const char* action, Object data) {
        data["accountKey"] = account_key;
        data["requestKey"] = fmt::format("00000000-0000-4000-8000-{:012}", ++keys);
        return arguments_of_change(action, std::move(data));
    }
    Value change(const char* action, Object data) {
        return call("marketplace_request", changing(action, std::move(data)));
    }
    // Without a key a JSON null is sent, as for "list", which concerns no single request.
    Value recover(const char* operation, const Value* key = nullptr) {
        return call("marketplace_recover", {{"accountKey", account_key}, {"operation", operation},
                                            {"requestKey", key ? *key : Value(nullptr)}});
    }
    json::Array previews() { return *request("preview-library", Object()).find<json::Array>("previews"); }
    Value choose() { return call("choose_marketplace_zip", {{"target", target}}); }
    // The dialog's answer has to be given before the command, which would otherwise have no file
    // to go on with.
    Value choose(const std::string& content, const char* name = "mine.zip") {
        write_text(home / name, content);
        launcher->say(fmt::format(R"({{"dialog":"{}"}})", (home / name).native()));
        return choose();
    }
    // Size and hash are taken from the launcher's answer and not from the file, so the reservation
    // fits the selection even if the file changes later.
    std::string reserve(const Value& chosen) {
        const auto& file = *chosen.find("file");
        const auto reserved = change("build-reserve", {{"listingId", target["listingId"]}, {"version", "1"},
                                                       {"archiveBytes", *file.find("sizeBytes")},
                                                       {"archiveSha256", *file.find("sha256")}});
        return std::get<std::string>(*reserved.find("buildId"));
    }
    Object upload(const std::string& build, const Value& chosen) {
        return {{"target", target}, {"buildId", build}, {"selectionId", *chosen.find("id")}};
    }
    // With keep the selection can be sent again after its upload is stopped, and without it the id
    // is of no more use.
    Value release(const Value& chosen, bool keep) {
        return call("release_marketplace_zip", {{"selectionId", *chosen.find("id")}, {"keepSelection", keep}});
    }
};

std::string package(std::size_t size = 100) {
    return make_zip({{"Boats.exe", windows_program("\x64\x86")}, {"boats.dat", std::string(size, 'x')}});
}

}

TEST_CASE("a creator's own ZIP is sent as it was when it was chosen, and published") {
    Publisher publisher;
    const std::string content = package(2'000'000);
    const auto chosen = publisher.choose(content);
    CHECK(chosen.at("/file")->has("name", "mine.zip"));
    CHECK(chosen.at("/file")->has("sha256", sha256_hex(content)));
    const auto build = publisher.reserve(chosen);
    // The build is reserved but has no bytes yet, so submitting it is refused and does not use it
    // up.
    CHECK(publisher.change("build-submit", {{"buildId", build}}) == Value("upload_missing"));
    // The file is overwritten before the upload. That the upload and the submission still succeed
    // shows that the bytes sent are those from the time of choosing.
    write_text(publisher.home / "mine.zip", "changed since");

    CHECK(publisher.call("upload_marketplace_zip", publisher.upload(build, chosen)) == Value(nullptr));
    std::uint64_t last = 0;
    // Each event must report more than the last, and the loop ends when the full size is reached.
    // The bound of 100 keeps a package of about 2 MB from flooding the window with events.
    for (int events = 1; last < content.size(); ++events) {
        const auto progress = json::read<Value>(publisher.launcher->event("marketplace-build-upload-progress")).value();
        CHECK(progress.has("buildId", build));
        CHECK(progress.whole("bytesSent").value() > last);
        last = progress.whole("bytesSent").value();
        CHECK(events <= 100);
    }
    CHECK(publisher.change("build-submit", {{"buildId", build}}).has("state", "build-submitted"));
    CHECK(publisher.change("preview-publish", {{"buildId", build}}).has("state", "preview-published"));
    CHECK(publisher.previews().at(0).has("title", "Paper Boats"));
}

TEST_CASE("a launcher that is killed while it publishes finds at its next start that this was done, once") {
    Publisher publisher;
    const auto chosen = publisher.choose(package());
    const auto build = publisher.reserve(chosen);
    REQUIRE(publisher.call("upload_marketplace_zip", publisher.upload(build, chosen)) == Value(nullptr));
    REQUIRE(publisher.change("build-submit", {{"buildId", build}}).has("state", "build-submitted"));

    const std::string publish = "POST /api/marketplace/preview-publish";
    publisher.service.script(publish, [&](const support::Asked& asked) {
        // The script removes itself first, so that the service itself answers the request and
        // really publishes. The launcher is told nothing, which leaves it not knowing whether the
        // change was made.
        publisher.service.unscript(publish);
        (void)publisher.service.answer(asked);
        return support::Reply{.fault = support::Reply::Fault::silent};
    });
    // The change is begun and not awaited, because no answer will come. The launcher may be
    // started anew only once the service has been asked, or there would be nothing to recover.
    publisher.launcher->begin("marketplace_request",
                              json::compact(Value(publisher.changing("preview-publish", {{"buildId", build}}))));
    REQUIRE(soon([&] { return !publisher.service.asked(publish).empty(); }));
    publisher.start();

    const auto history = publisher.recover("list");
    const auto& open = history.find<json::Array>("items")->at(0);
    CHECK(open.has("action", "preview-publish"));
    // The request was noted before it was sent, but no receipt came back. Checking it by its key
    // finds the change confirmed, and the single preview shows that it was not made a second time.
    CHECK(open.find("receipt") == nullptr);
    CHECK(publisher.recover("check", open.find("requestKey")).has("outcome", "confirmed"));
    CHECK(publisher.previews().size() == 1);
}

TEST_CASE("a package is sent for its own listing, build and account only") {
    Publisher publisher;
    const auto chosen = publisher.choose(package());
    const auto build = publisher.reserve(chosen);
    const auto send = [&] { return publisher.call("upload_marketplace_zip", publisher.upload(build, chosen)); };

    const auto target = publisher.target;
    publisher.target["listingRevision"] = 2;
    // The selection was made for revision 1, so it no longer fits the target. Choosing anew fails
    // differently, because there the service's listing is compared with the target.
    CHECK(send() == Value("build_selection_changed"));
    CHECK(publisher.choose() == Value("revision_changed"));
    publisher.target["listingRevision"] = 0;
    // A revision of 0 is turned down as malformed, before any question of whether it is current.
    CHECK(publisher.choose() == Value("Check the current listing before choosing a ZIP."));
    CHECK(send() == Value("Choose the current build reservation and ZIP."));
    publisher.target = target;
    // Closing the dialog without a file is no error and answers null.
    publisher.launcher->say(R"({"dialog":null})");
    CHECK(publisher.choose() == Value(nullptr));
    CHECK(publisher.choose("no archive at all, whatever it is called") ==
          Value("Choose a ZIP-format package up to 128 MiB."));

    // The package before is still there. Where it may go is for the service to say, but not for every answer.
    const auto answer = [&](const char* member, Value value) {
        // Scripts one answer to the upload token. The handler takes the service's real reply,
        // replaces one member, or removes it if the value is null, and then withdraws itself. It
        // captures by value because it runs after this function has returned.
        publisher.service.unscript(token);
        publisher.service.script(token, [&publisher, member, value](const support::Asked& asked) {
            publisher.service.unscript(token);
            auto reply = json::read<Value>(publisher.service.answer(asked).body).value();
            auto& members = std::get<Object>(reply);
            if (std::holds_alternative<std::nullptr_t>(value)) members.erase(member);
            else members[member] = value;
            return support::json_reply(reply);
        });
    };
    // The reply must repeat the size and hash of the chosen package, so that a permission given
    // for other bytes is not used.
    answer("archiveBytes", 1.0);
    CHECK(send() == Value("build_file_changed"));
    answer("archiveSha256", std::string(64, 'a'));
    CHECK(send() == Value("build_file_changed"));
    // The link must lead to the expected store and carry an expiry time. A foreign host and a
    // missing expiry get the same answer, while a missing link counts as no token at all.
    answer("uploadUrl", "https://elsewhere.example/mine.zip?x=1");
    CHECK(send() == Value("The private upload link is invalid or expired."));
    answer("expiresAt", nullptr);
    CHECK(send() == Value("The private upload link is invalid or expired."));
    answer("uploadUrl", nullptr);
    CHECK(send() == Value("The private upload token is unavailable."));
    // With an unaltered reply the same selection goes through, so none of the refusals above has
    // used it up.
    CHECK(send() == Value(nullptr));
    CHECK(publisher.release(chosen, false) == Value(nullptr));
    CHECK(send() == Value("build_selection_changed"));
}

TEST_CASE("a listing of texture packs takes nothing else") {
    Publisher publisher;
    publisher.target["format"] = "rt64-texture-v1";
    // The formats have to agree in both directions. Here the target claims one that the service's
    // listing lacks, and at the end of the case it is the other way round.
    CHECK(publisher.choose() == Value("revision_changed"));   // it is no such listing
    const std::string builds = "GET /api/marketplace/builds";
    auto answer = publisher.request("builds", {{"listingId", publisher.target["listingId"]}});
    // The real answer is fetched first and only its format changed, so the rest of the listing
    // still fits the target.
    std::get<Object>(answer)["format"] = "rt64-texture-v1";
    publisher.service.script(builds, support::json_reply(answer));
    // The content is the same ZIP both times. The ending alone decides, and it counts in capitals
    // too.
    CHECK(publisher.choose(package()) == Value("Choose an RT64 texture pack with the .rtz extension."));
    CHECK(publisher.choose(package(), "mine.RTZ").at("/file")->has("name", "mine.RTZ"));
    publisher.target.erase("format");
    CHECK(publisher.choose() == Value("revision_changed"));
}

TEST_CASE("where the service has no store of its own, a package goes to the outside one") {
    // Declared before the publisher so that it is destroyed after it, because the scripted handler
    // below holds a reference to it.
    const std::string content = package();                    // the service looks at it until it ends
    Publisher publisher;
    const auto chosen = publisher.choose(content);
    const auto build = publisher.reserve(chosen);
    publisher.service.script(token, [&](const support::Asked& asked) {
        publisher.service.unscript(token);
        auto reply = json::read<Value>(publisher.service.answer(asked).body).value();
        auto& members = std::get<Object>(reply);
        // Without a link but with a client token the launcher has to take the other way. The token
        // is made for this very path, size and type, so it has to be built from the service's own
        // reply.
        members.erase("uploadUrl");
        members["clientToken"] =
            support::blob_token(std::get<std::string>(members["uploadPath"]), content.size(), "application/zip");
        return support::json_reply(reply);
    });
    publisher.service.script("PUT https://vercel.com/api/blob/", [&](const support::Asked& asked) {
        // The outside store must receive the package byte for byte, and it confirms by repeating
        // the path it was asked to write.
        CHECK(asked.body == content);
        return support::json_reply(Object{{"pathname", asked.field("pathname")}});
    });
    CHECK(publisher.call("upload_marketplace_zip", publisher.upload(build, chosen)) == Value(nullptr));
}

TEST_CASE("a creator stops a package on its way, and sends it again later") {
    Publisher publisher;
    const auto chosen = publisher.choose(package());
    const auto build = publisher.reserve(chosen);
    // The token request gets no answer, which holds the upload at a known point while the case
    // acts on it.
    publisher.service.script(token, {.fault = support::Reply::Fault::silent});
    const auto arguments = json::compact(Value(publisher.upload(build, chosen)));
    const int sending = publisher.launcher->begin("upload_marketplace_zip", arguments);
    REQUIRE(soon([&] { return !publisher.service.asked(token).empty(); }));
    // A new choice has to wait while the current file is being sent.
    CHECK(publisher.choose() == Value("Wait for the current build file action to finish."));
    // Releasing with keep stops the upload under way, whose pending command then answers that it
    // was cancelled, but leaves the selection for another try.
    CHECK(publisher.release(chosen, true) == Value(nullptr));
    CHECK(understand(publisher.launcher->answer(sending)) == Value("upload_cancelled"));

    publisher.service.unscript(token);
    const std::string address = "PUT https://packages.tolvu.example" + fmt::format(
        "/marketplace-builds/private/{}/{}.zip", std::get<std::string>(publisher.target["listingId"]), build);
    // This time the token is granted and the store fails. A server error does not tell whether the
    // bytes arrived, so the answer is "unconfirmed", and the same build and selection can be sent
    // once more.
    publisher.service.script(address, {.status = 500});
    CHECK(publisher.call("upload_marketplace_zip", publisher.upload(build, chosen)) == Value("upload_unconfirmed"));
    publisher.service.unscript(address);
    CHECK(publisher.call("upload_marketplace_zip", publisher.upload(build, chosen)) == Value(nullptr));
}
