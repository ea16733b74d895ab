/*
 * Carries one upload through reservation, sending and confirmation on the thread that calls
 * run_transfer. A Run works directly on the transfer's Upload and notes it after each step that a
 * later try must not lose. An upload that already has an asset id first asks whether the service
 * has everything, and sends bytes only if they are reported missing. The reservation's answer then
 * chooses between the blob store and the service's own storage. Failures travel up to
 * run_transfer, which turns them into a paused or failed phase.
 */
#include "uploads/transfer.h"
#include "base/text.h"
#include "json/read.h"
#include "uploads/account.h"

namespace uploads {
namespace {

// Holds references into the Transfer, so it must not outlive it. What it changes in the upload
// stays there for run_transfer, also after a failure.
class Run {
public:
    explicit Run(Transfer& transfer) : with(transfer), upload(transfer.upload) {}
    Result<> send();

private:
    Result<json::Value> reserve();
    Result<> send_to_blob_store();
    Result<> send_film_to_blob_store(const Blob& blob);
    Result<> send_to_raw_storage();
    Result<> note_raw_parts(std::uint64_t count);
    Result<> confirm();
    Result<> finish();

    Result<> may_go_on() const;
    Result<> ensure_file(const char* without_selection);
    Result<json::Value> ask(std::string action, json::Object data) const;
    Result<BlobCredentials> credentials(const Blob& blob) const;
    Sending sending(std::uint64_t base = 0) const;
    template <class F> Result<json::Value> ask_storage(std::uint64_t base, F&& ask) const;
    Result<> note() const { return with.note(upload); }

    const Transfer& with;
    Upload& upload;
    files::File file;                                         // the private copy, once it is needed
};

Result<> Run::send() {
    TRY(may_go_on());
    const bool was_reserved = upload.asset_id.has_value();
    // Without a reservation the file must be at hand first, so that nothing is reserved for bytes
    // that cannot be sent. A reserved upload may still finish without it.
    if (!was_reserved) TRY(ensure_file("Reselect the original file to upload."));
    const auto reservation = TRY(reserve());

    if (was_reserved) {                                       // the service may have all of it
        const auto confirmed = confirm();
        if (confirmed) {
            upload.provider_confirmed = true;
            return finish();
        }
        // Bytes are sent again only when the service says they are missing and the storage had
        // never taken them all. Any other error ends this try and leaves the reservation for the
        // next one.
        if (confirmed.error().code != "upload_missing" || upload.provider_confirmed) return confirmed;
    }
    // Taken from what an earlier try noted. An upload begun in the service's own storage must not
    // change over to the blob store, where its noted parts mean nothing. Since note_raw_parts sets
    // the mark for videos alone, this catches no other kind.
    const bool was_raw = upload.multipart && upload.multipart->upload_id == raw_storage;
    if (reservation.has("rawStorage", "vps")) TRY(send_to_raw_storage());
    else if (was_raw) return fail("The server did not confirm the original VPS reservation. Retry after reconnecting.");
    else TRY(send_to_blob_store());

    // Noted before the service is asked to confirm. If that question fails, the next try asks
    // again and does not send the bytes a second time.
    upload.provider_confirmed = true;
    upload.phase = "validating";
    TRY(note());
    TRY(may_go_on());
    TRY(confirm());
    return finish();
}

// Runs in every try, also for an upload that is already reserved. The request key stays the same,
// and the answer must then name the asset id that is already known.
Result<json::Value> Run::reserve() {
    const FileInfo& info = upload.file;
    auto answer = TRY(ask("upload-reserve", {{"requestKey", upload.reserve_key},
                                             {"spaceId", upload.space_id},
                                             {"projectId", upload.project_id},
                                             {"accountKey", upload.account_key},
                                             {"kind", info.kind},
                                             {"mime", info.mime},
                                             {"sizeBytes", info.size_bytes},
                                             {"sha256", info.sha256},
                                             {"transport", raw_storage}}));
    const auto* asset_id = answer.find<std::string>("assetId");
    if (!asset_id || !is_canonical_uuid(*asset_id))
        return fail("The upload reservation was not confirmed. Retry this original transfer.");
    // The checks work on a copy, because the expected path is formed with the new id while the
    // real upload must stay unchanged if the answer does not match.
    Upload reserved = upload;
    reserved.asset_id = *asset_id;
    const bool is_ours = answer.has("uploadPath", reserved.pathname()) && answer.has("spaceId", upload.space_id) &&
                         answer.has("projectId", upload.project_id) && answer.has("kind", info.kind) &&
                         answer.has("mime", info.mime) && answer.whole("sizeBytes") == info.size_bytes &&
                         upload.asset_id.value_or(*asset_id) == *asset_id;
    if (!is_ours) return fail("The server returned a different upload reservation. Retry the original request.");
    upload = std::move(reserved);
    // Written down before any byte goes out, so that a later try knows of the reservation.
    TRY(note());
    return answer;
}

// Succeeds only if the answer says ready and also names this asset and this space. The complete
// key is the same in each try.
Result<> Run::confirm() {
    const auto answer = TRY(ask("upload-complete", {{"assetId", *upload.asset_id},
                                                    {"requestKey", upload.complete_key},
                                                    {"accountKey", upload.account_key}}));
    if (answer.has("state", "ready") && answer.has("assetId", *upload.asset_id) &&
        answer.has("spaceId", upload.space_id))
        return {};
    return fail("The server has not confirmed that this file is ready. Retry validation.");
}

Result<> Run::finish() {
    upload.phase = "ready";
    upload.error.reset();
    return note();
}

// ---- The blob store

Result<> Run::send_to_blob_store() {
    const FileInfo& info = upload.file;
    const Blob blob{upload.pathname(), info.mime, info.size_bytes};
    const bool is_film = info.kind == "video";
    // A film whose parts are all noted needs only its closing request, so the file need not be
    // chosen again.
    if (!is_film || upload.parts.size() < part_count(info.size_bytes))
        TRY(ensure_file("Reselect the original file to continue sending its bytes."));
    TRY(may_go_on());
    upload.phase = "uploading";
    TRY(note());
    if (is_film) return send_film_to_blob_store(blob);
    return put_blob(sending(), TRY(credentials(blob)), blob, file);
}

Result<> Run::send_film_to_blob_store(const Blob& blob) {
    if (!upload.multipart) {
        // The identity of the multipart upload is noted before its first part. Otherwise an
        // interrupted try would leave the next one to open another and start over.
        upload.multipart = TRY(create_multipart(sending(), TRY(credentials(blob)), blob));
        TRY(note());
    }
    // The length of the list is also the place to go on from. With two parts noted, done is 2:
    // part 3 is sent, and progress counts from two full parts.
    while (upload.parts.size() < part_count(blob.size)) {
        TRY(may_go_on());
        const auto done = upload.parts.size();
        upload.parts.push_back(TRY(upload_multipart_part(sending(done * part_size), TRY(credentials(blob)), blob,
                                                         *upload.multipart, std::uint32_t(done + 1), file)));
        TRY(note());
    }
    return complete_multipart(sending(), TRY(credentials(blob)), blob, *upload.multipart, upload.parts);
}

// Fetched anew for each call to the blob store, and bound to this pathname and asset. The token is
// checked against the blob before it is used.
Result<BlobCredentials> Run::credentials(const Blob& blob) const {
    TRY(may_go_on());
    // A text inside the request, which the service reads as it stands.
    const std::string client_payload = "{\"accountKey\":" + json::compact(upload.account_key) +
                                       ",\"assetId\":" + json::compact(upload.asset_id) + "}";
    const auto answer = TRY(ask("upload-token", {{"type", "blob.generate-client-token"},
                                                 {"payload", json::Object{{"pathname", blob.pathname},
                                                                          {"multipart", upload.file.kind == "video"},
                                                                          {"clientPayload", client_payload}}}}));
    const auto* token = answer.find<std::string>("clientToken");
    if (!token) return fail("The server did not confirm a private upload token.");
    return check_client_token(*token, blob);
}

// ---- The service's own storage

template <class F> Result<json::Value> Run::ask_storage(std::uint64_t base, F&& ask) const {
    // Must live in this frame, because the RawStorage made below keeps a reference to it.
    const Sending asking = sending(base);
    return for_owner(with.store, with.owner, [&](const std::string& token) {
        return ask(RawStorage{asking, upload.account_key, token});
    });
}

Result<> Run::send_to_raw_storage() {
    const std::uint64_t size = upload.file.size_bytes, all = part_count(size);
    const std::string& asset_id = *upload.asset_id;
    // The storage's own count decides where to go on, not the journal, which may lag behind if a
    // try ended between an answer and its note.
    const auto held = TRY(ask_storage(0, [&](const RawStorage& storage) { return storage.request_parts(asset_id); }));
    // Offsets are computed from our own part size, so a storage that divides the file differently
    // would receive the wrong bytes under a number.
    if (held.whole("partCount") != all || held.whole("partBytes") != part_size)
        return fail("The VPS reported a different part size for the original transfer.");
    std::uint64_t done = TRY(confirmed_parts(held, 0, all));
    upload.phase = "uploading";
    TRY(note_raw_parts(done));
    if (done < all) TRY(ensure_file("Reselect the original file to continue sending its bytes."));
    while (done < all) {
        const auto answer = TRY(ask_storage(done * part_size, [&](const RawStorage& storage) {
            return storage.send_part(asset_id, done + 1, file, size);
        }));
        if (answer.whole("part") != done + 1) return fail("The VPS did not confirm the original upload part.");
        // The count must grow by at least one and may jump further. With 5 parts and 2 done, an
        // answer of 4 after part 3 makes part 5 the next.
        done = TRY(confirmed_parts(answer, done + 1, all));
        TRY(note_raw_parts(done));
    }
    return {};
}

// For a video the list is rebuilt from the count, with the storage's mark in place of real part
// tags. It lets a later try recognise this storage and a resumed one show its progress. Other
// kinds just report their bytes.
Result<> Run::note_raw_parts(std::uint64_t count) {
    if (upload.file.kind == "video") {
        upload.multipart = {raw_storage, upload.pathname()};
        upload.parts.clear();
        for (std::uint32_t number = 1; number <= count; ++number) upload.parts.push_back({raw_storage, number});
    }
    with.progress(bytes_of_parts(count, upload.file.size_bytes));
    return note();
}

// ---- What all of them need

Result<> Run::may_go_on() const {
    // Asked before the account, so that a pause gets its own message.
    if (with.stop.stop_requested()) return fail("Upload paused. Retry the original transfer when ready.");
    return ensure_same_account(with.store, with.owner);
}

Result<> Run::ensure_file(const char* without_selection) {
    // The copy is made at most once per run, so callers may ask for it wherever they need it.
    if (file) return {};
    if (!with.selection) return fail(without_selection);
    file = TRY(copy_selected_file(*with.selection, with.folder, [this] { return may_go_on(); }));
    return {};
}

Result<json::Value> Run::ask(std::string action, json::Object data) const {
    auto answer = send_service_request(with.store, with.client, with.owner, std::move(action), std::move(data), with.stop);
    // Comes before the answer is looked at: after a pause or a change of account it is dropped,
    // and the caller gets that reason instead of the request's own error.
    TRY(may_go_on());
    return answer;
}

// The callbacks point back to this Run, so a Sending must not outlive it. The base is added to
// what a single request reports, so that progress counts over the whole file.
Sending Run::sending(std::uint64_t base) const {
    return {with.client, [this] { return may_go_on(); },
            [this, base](std::uint64_t sent) { with.progress(base + sent); }, with.stop};
}

}

void run_transfer(Transfer& transfer) {
    const auto sent = Run(transfer).send();
    if (sent) return;
    // A stop or a change of account is no failure of the upload and is shown as paused; everything
    // else is an error. After a success, finish has already set the phase.
    const bool is_paused = transfer.stop.stop_requested() || !ensure_same_account(transfer.store, transfer.owner);
    transfer.upload.phase = is_paused ? "paused" : "error";
    transfer.upload.fail_with(sent.error().text);
    (void)transfer.note(transfer.upload);                     // a journal that cannot be written says so by itself
}

}
