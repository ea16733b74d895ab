#pragma once
#include "base/result.h"
#include "files/files.h"
#include "json/value.h"

namespace net { struct Endpoints; }

// A release of the launcher, as the feed offers it, and what it must be before anybody believes it.
namespace updates {

inline constexpr std::uint64_t largest_package = 67'108'864;

struct Release {
    std::string version;
    std::optional<std::string> notes;
    std::string address, signature;                           // of this system's package
    json::Value manifest;                                     // all that the feed told
};

// "The tester updater is unavailable." where nobody's releases are trusted, or where the player may not write the
// program's folder: whoever installed it there updates it too.
Result<> ensure_updater_available(const net::Endpoints& endpoints, const files::Path& program);

// Nothing when the feed told no release, or none for this system.
std::optional<Release> read_release(json::Value manifest);
bool is_newer(const Release& release);                        // than the program that runs

// Where the package may come from: a release has two accepted names, and its feed tells one of them.
struct Addresses { std::string primary, fallback; };
Result<Addresses> check_release_package(const net::Endpoints& endpoints, const Release& release);

// Whether the maintainer signed these very bytes as that version.
bool is_signed(const net::Endpoints& endpoints, const Release& release, std::string_view package);

}
