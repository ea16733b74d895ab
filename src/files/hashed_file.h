#pragma once
#include "base/digest.h"
#include "base/relay.h"
#include "base/workers.h"
#include "files/files.h"

namespace files {

// Writes a file and hashes it, each on a thread of its own, so that whoever brings the bytes waits for neither.
class HashedFile {
public:
    // `before` has hashed what the file has already.
    HashedFile(File file, std::size_t pieces, std::size_t piece_size, Sha256 before = {});
    ~HashedFile() { relay.stop(); }

    std::span<std::byte> room() { return relay.room(); }      // for the next bytes; empty once the disk refused some
    void pass(std::size_t filled) { relay.pass(filled); }
    std::optional<std::string> finish();                      // the SHA-256; nothing when the disk refused something
    File& written() { return file; }                          // after that

private:
    void hash();
    void write();
    File file;
    Sha256 sha256;
    Relay relay;
    Worker hashing, writing;
};

}
