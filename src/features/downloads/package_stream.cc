/*
 * Passes a package in fixed pieces to a HashedFile while it is received, then gives its digest and
 * flushes it to the disk in the background. The order is open, then room and received in turn,
 * then digest once, then flushed. The state lives behind a pointer, so the stream can be moved
 * while the flush runs. Ending it without a digest still writes out what was received.
 */
#include "downloads/package_stream.h"
#include "base/digest.h"
#include "base/workers.h"
#include "files/hashed_file.h"
#include <vector>

namespace downloads {
namespace {

// Together 4 MiB of buffers: 16 * 262,144 bytes.
constexpr std::size_t pieces = 16, piece_size = 256 * 1024;

constexpr const char* unwritten = "Could not write the download cache.";

// Hashes what an earlier try left, so that the digest covers the whole file. Only reaching the end
// of the file is a success; go_on can refuse at each piece.
Result<> add_content(Sha256& digest, const files::Path& path, const files::GoOn& go_on) {
    auto file = files::open(path);
    std::vector<std::byte> piece(piece_size);
    while (file) {
        auto got = file->read(piece);
        if (!got) break;
        if (*got == 0) return {};
        TRY(go_on(*got));
        digest.add(std::span(piece).first(*got));
    }
    return fail(unwritten);
}

}

struct PackageStream::State {
    files::HashedFile file;
    const files::Path path;
    std::uint64_t began = 0;                                  // what an earlier try had brought
    std::size_t filled = 0;                                   // of the piece that is being received
    files::Failure flush_failure = {};
    Worker flushing = {};

    // A full disk gets back what this try wrote: the launcher has to save that it failed.
    ~State() {
        // The last piece may be partly filled and has to be passed on before finish. The flush
        // must have ended before its failure is read.
        pass();
        flushing.stop();
        files::Failure kept;
        if (!file.finish() || flush_failure) std::filesystem::resize_file(path, began, kept);
    }
    // The exchange sets filled back to 0, as the next room is a fresh piece.
    void pass() { if (filled > 0) file.pass(std::exchange(filled, 0)); }
};

PackageStream::PackageStream(std::unique_ptr<State> state) : state(std::move(state)) {}
PackageStream::PackageStream(PackageStream&&) noexcept = default;
PackageStream& PackageStream::operator=(PackageStream&&) noexcept = default;
PackageStream::~PackageStream() = default;

Result<PackageStream> PackageStream::open(const files::Path& path, From from, const files::GoOn& go_on) {
    Sha256 before;
    auto file = from == From::end ? files::append(path) : files::create(path, false);
    if (!file) return fail(unwritten);
    if (from == From::end) TRY(add_content(before, path, go_on));
    const std::uint64_t began = file->size().value_or(0);
    return PackageStream(
        std::unique_ptr<State>(new State{{std::move(*file), pieces, piece_size, std::move(before)}, path, began}));
}

std::span<std::byte> PackageStream::room() {
    auto room = state->file.room();
    // The same piece is offered until it is full: after 200,000 received bytes, 62,144 are left.
    // The count given to received must not exceed this.
    return room.empty() ? room : room.subspan(state->filled);
}

void PackageStream::received(std::size_t count) {
    state->filled += count;
    if (state->filled == piece_size) state->pass();
}

Result<std::string> PackageStream::digest() {
    state->pass();
    auto digest = state->file.finish();
    if (!digest) return fail("Could not write the download. Check free disk space.");
    // Captures the state itself and not the stream, which may be moved meanwhile.
    const auto flush = [state = state.get()](std::stop_token) {
        state->flush_failure = state->file.written().flush();
    };
    // Without a thread the flush is done here, and flushed reports its result just the same.
    if (!state->flushing.start("flush", flush)) flush({});
    return std::move(*digest);
}

Result<> PackageStream::flushed() {
    state->flushing.stop();
    if (state->flush_failure) return fail("Could not save the download.");
    return {};
}

}
