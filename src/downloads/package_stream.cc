/*
 * Writes a download to disk and hashes it at the same time, each on its own worker. The receiver
 * fills what room() gives and calls received(), which passes full pieces through a relay to both
 * workers. A failed write stops the relay, and digest() reports it. After the last byte, digest()
 * must come first, as it ends the input and starts the flush on a third worker, and then
 * flushed(), which waits for that flush.
 */
#include "downloads/package_stream.h"
#include "base/digest.h"
#include "base/relay.h"
#include "base/workers.h"
#include <vector>

namespace downloads {
namespace {

constexpr std::size_t pieces = 16, piece_size = 256 * 1024;
constexpr std::uint64_t flushed_at_once = 16 * 1'048'576;

bool add_content(Sha256& digest, const files::Path& path) {
    auto file = files::open(path);
    std::vector<std::byte> piece(piece_size);
    // A piece that is not full ends the loop once it is hashed too: 600 KiB are read as 256, 256
    // and 88. A file that did not open skips the loop and gives false.
    for (std::size_t count = file ? piece.size() : 0; count == piece.size();
         digest.add(std::span(piece).first(count))) {
        auto got = file->read(piece);
        if (!got) return false;
        count = *got;
    }
    return file.has_value();
}

}

struct PackageStream::State {
    files::File file;
    Sha256 sha256;
    Relay relay{pieces, piece_size, 2};
    std::size_t filled = 0;                                   // of the piece that is being received
    files::Failure flush_failure;
    Worker hashing, writing, flushing;

    // Frees workers that still wait in the relay. The members are then destroyed in reverse order,
    // the workers before the relay, digest and file that they use.
    ~State() { relay.stop(); }

    void hash() {
        for (auto bytes = relay.next(0); !bytes.empty(); bytes = relay.next(0)) sha256.add(bytes);
    }
    // The disk begins early, so that little is left to do at the end.
    void write() {
        std::uint64_t unflushed = 0;
        for (auto bytes = relay.next(1); !bytes.empty(); bytes = relay.next(1)) {
            if (file.write(bytes)) return relay.stop();
            unflushed += bytes.size();
            if (unflushed >= flushed_at_once) file.start_flush(), unflushed = 0;
        }
    }
    // Hands on what there is, and waits until it is taken.
    void finish() {
        if (filled > 0) relay.pass(std::exchange(filled, 0));
        // An empty piece marks the end: next() then gives an empty span, and both loops stop.
        if (!relay.room().empty()) relay.pass(0);
        hashing.stop();
        writing.stop();
    }
};

PackageStream::PackageStream(std::unique_ptr<State> state) : state(std::move(state)) {}
PackageStream::PackageStream(PackageStream&&) noexcept = default;
PackageStream& PackageStream::operator=(PackageStream&&) noexcept = default;
PackageStream::~PackageStream() { if (state) state->finish(); }

Result<PackageStream> PackageStream::open(const files::Path& path, From from) {
    auto state = std::make_unique<State>();
    auto file = from == From::end ? files::append(path) : files::create(path, false);
    // When a download is continued, the bytes already in the file are hashed first, so that the
    // digest covers the whole file.
    if (!file || (from == From::end && !add_content(state->sha256, path)))
        return fail("Could not write the download cache.");
    state->file = std::move(*file);
    // The workers keep a plain pointer to the state. It stays valid when the PackageStream is
    // moved, as only the unique_ptr changes hands.
    const bool good = state->hashing.start("hash", [state = state.get()](std::stop_token) { state->hash(); }) &&
                      state->writing.start("write", [state = state.get()](std::stop_token) { state->write(); });
    if (!good) return fail("Could not write the download cache.");
    return PackageStream(std::move(state));
}

std::span<std::byte> PackageStream::room() {
    auto room = state->relay.room();
    return room.empty() ? room : room.subspan(state->filled);
}

void PackageStream::received(std::size_t count) {
    state->filled += count;
    if (state->filled == piece_size) state->relay.pass(std::exchange(state->filled, 0));
}

Result<std::string> PackageStream::digest() {
    state->finish();
    if (state->relay.is_stopped()) return fail("Could not write the download. Check free disk space.");
    state->flushing.start("flush",
                          [state = state.get()](std::stop_token) { state->flush_failure = state->file.flush(); });
    return hex(state->sha256.finish());
}

Result<> PackageStream::flushed() {
    state->flushing.stop();
    if (state->flush_failure) return fail("Could not save the download.");
    return {};
}

}
