/*
 * Keeps packages in a folder and hands them out or takes them in by links that it signed itself. A
 * link carries its size, expiry and hash along with a signature over them, which is computed again
 * when the link is used. Since the key is drawn anew for each store object, links end with it,
 * while the kept files stay.
 */
#include "support/package_store.h"
#include "base/clock.h"
#include "base/digest.h"
#include "files/files.h"
#include "support/folder.h"
#include "support/replies.h"
#include <fmt/format.h>

namespace support {

namespace fs = std::filesystem;

PackageStore::PackageStore(fs::path folder, fs::path offered, std::string origin)
    : folder(std::move(folder)), offered(std::move(offered)), origin(std::move(origin)), key(random_hex_token()) {}

std::string PackageStore::signature(std::string_view path, std::string_view bytes, std::string_view expires,
                                    std::string_view sha256) const {
    return sha256_hex(fmt::format("{}\n{}\n{}\n{}\n{}", key, path, bytes, expires, sha256));
}

SignedLink PackageStore::sign(const std::string& path, std::uint64_t bytes, std::string_view sha256,
                              std::chrono::milliseconds lifetime) const {
    const std::uint64_t expires_at = now_unix_ms() + static_cast<std::uint64_t>(lifetime.count());
    // Turned into text once, so that the signed text and the text in the address are the same.
    const auto expires = std::to_string(expires_at), size = std::to_string(bytes);
    return {origin + path + "?" +
                encode_form({{"bytes", size},
                             {"expires", expires},
                             {"sha256", std::string(sha256)},
                             {"signature", signature(path, size, expires, sha256)}}),
            expires_at};
}

bool PackageStore::keep(const std::string& path, std::string_view content) const {
    // Paths begin with a slash. It has to go, because joining an absolute path would discard the
    // folder.
    const fs::path file = folder / path.substr(1);
    return !files::make_folders(file.parent_path()) && !files::replace(file, content, fs::path(file) += ".tmp");
}

fs::path PackageStore::find(const std::string& path) const {
    // A kept package goes before an offered one of the same path. When there is neither, the
    // result points into `offered`, and callers have to check that it exists.
    const fs::path kept = folder / path.substr(1);
    return fs::exists(kept) ? kept : offered / path.substr(1);
}

Reply PackageStore::answer(const Asked& asked) const {
    const auto expires = asked.field("expires"), sha256 = asked.field("sha256");
    // The signature is compared first, so std::stoull, which throws on text without a number, only
    // sees an expiry that was signed here.
    if (asked.field("signature") != signature(asked.path, asked.field("bytes"), expires, sha256) ||
        std::stoull(expires) <= now_unix_ms())
        return refusal(403, "link_invalid", "This link is not valid.");
    if (asked.method == "PUT") {
        // The hash is part of the signature, so a link takes only the content it was made for.
        if (sha256_hex(asked.body) != sha256) return refusal(422, "content_changed", "This is not the announced file.");
        if (!keep(asked.path, asked.body)) return refusal(507, "no_room", "This file could not be kept.");
        return json_reply(json::Object{{"pathname", asked.path.substr(1)}});
    }
    const fs::path file = find(asked.path);
    if (!fs::is_regular_file(file)) return refusal(404, "not_found", "There is no such package.");
    return file_reply(asked, text_in(file), "application/zip");
}

}
