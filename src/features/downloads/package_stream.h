#pragma once
#include "files/files.h"
#include <memory>

namespace downloads {

// Takes in a package as it arrives. One thread hashes it and another writes it to its partial file, so that whoever
// receives waits for neither:
//
//     auto package = TRY(PackageStream::open(path, PackageStream::From::start));
//     while (…) package.received(*answer.read(package.room()));
//     if (TRY(package.digest()) != expected) …
class PackageStream {
public:
    enum class From : bool { start, end };                    // `end` resumes: what is there is hashed first
    static Result<PackageStream> open(const files::Path& path, From from, const files::GoOn& go_on = files::always);
    PackageStream(PackageStream&&) noexcept;
    PackageStream& operator=(PackageStream&&) noexcept;
    ~PackageStream();                                         // what was received is written

    std::span<std::byte> room();                              // for the next bytes; empty once the disk refused some
    void received(std::size_t count);

    // The SHA-256 of the whole file, after the last byte. Its way to the disk goes on beside what follows.
    Result<std::string> digest();
    Result<> flushed();                                       // waits for that

private:
    struct State;
    explicit PackageStream(std::unique_ptr<State> state);
    std::unique_ptr<State> state;
};

}
