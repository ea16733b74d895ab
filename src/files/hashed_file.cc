/*
 * Hands every piece of a file to two threads through one relay, where reader 0 hashes and reader 1
 * writes. An empty piece ends a reader's loop. A refused write or a thread that does not start
 * stops the relay, and finish() then has no hash to give.
 */
#include "files/hashed_file.h"

namespace files {

HashedFile::HashedFile(File to, std::size_t pieces, std::size_t piece_size, Sha256 before)
    : file(std::move(to)), sha256(std::move(before)), relay(pieces, piece_size, 2) {
    if (!hashing.start("hash", [this](std::stop_token) { hash(); }) ||
        !writing.start("write", [this](std::stop_token) { write(); }))
        relay.stop();
}

void HashedFile::hash() {
    for (auto bytes = relay.next(0); !bytes.empty(); bytes = relay.next(0)) sha256.add(bytes);
}

// The disk begins early, so that little is left to do at the end.
void HashedFile::write() {
    constexpr std::uint64_t flushed_at_once = 16 * 1'048'576;
    std::uint64_t unflushed = 0;
    for (auto bytes = relay.next(1); !bytes.empty(); bytes = relay.next(1)) {
        if (file.write(bytes)) return relay.stop();
        unflushed += bytes.size();
        if (unflushed >= flushed_at_once) file.start_flush(), unflushed = 0;
    }
}

std::optional<std::string> HashedFile::finish() {
    // The empty piece marks the end. Both threads must be done before the digest is read.
    if (!relay.room().empty()) relay.pass(0);
    hashing.stop();
    writing.stop();
    if (relay.is_stopped()) return std::nullopt;
    return hex(sha256.finish());
}

}
