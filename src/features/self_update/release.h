#pragma once
#include "base/result.h"
#include "base/version.h"
#include "files/files.h"
#include "json/value.h"

namespace net { struct Endpoints; }

// A release of the launcher, as a feed offers it, and what it must be before anything of it is used.
namespace self_update {

inline constexpr std::uint64_t largest_package = 67'108'864;

struct Release {
    std::string version;
    std::optional<std::string> notes;
    std::string address, signature;                           // of this system's package; none: empty
    json::Value manifest;                                     // all that the feed told
};

// Nothing when it tells of no release.
std::optional<Release> read_release(json::Value manifest);
// Whether it is for this system, and neither that version nor an older one.
bool is_update(const Release& release, std::string_view version = program_version);
// The version that lies in the program's place by now, when the player has put a newer one there.
std::optional<std::string> newer_in_place(const files::Path& program);
// Whether the release is newer than both the program that runs and what lies in its place.
bool is_update_of(const files::Path& program, const Release& release);

// A package may lie under two names. The feed's is the first.
struct Addresses { std::string primary, fallback; };
Result<Addresses> check_release_package(const net::Endpoints& endpoints, const Release& release);

// Whether the maintainer signed these very bytes as that version.
bool is_signed(const net::Endpoints& endpoints, const Release& release, std::string_view package);

// Refuses where nobody's signature counts, and where the player may not write the program's folder: whoever installed
// it there updates it too.
Result<> ensure_updater_available(const net::Endpoints& endpoints, const files::Path& program);

}
