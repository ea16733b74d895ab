#pragma once
#include "json/read.h"

// Records as features have them, one for each trait that the tables can describe.
namespace samples {

enum class Cpu : std::uint8_t { avx2, ssse3 };
enum class Profile : std::uint8_t { stella, lararadu, kartraradu };
enum class Artwork : std::uint8_t { card, hero, background, logo };

// Defaults that are not empty.
struct Settings {
    std::vector<std::string> home_shelves = {"recent", "pinned", "featured"};
    bool offline = true;
    std::string view = "grid";
    std::uint32_t download_limit_kib = 0;
    std::uint16_t download_end = 360;
    static const json::Record table;
};

// Keys that are left out while they are empty, and small numbers.
struct PlaySession {
    std::uint64_t started_at = 0;
    std::optional<std::int32_t> exit_code;
    std::optional<Uuid> play_session_id;
    static const json::Record table;
};
struct RetryState { std::uint8_t attempts = 0; std::uint64_t next_at = 0; static const json::Record table; };
struct Job {
    std::string id;
    std::uint64_t reused = 0;
    RetryState retry;
    std::optional<std::filesystem::path> adoption_source;
    static const json::Record table;
};
struct Outcome { std::uint64_t created_at = 0; bool installed = false; static const json::Record table; };
struct Downloads {
    std::uint32_t version = 1;
    std::vector<Job> jobs;
    std::map<Uuid, std::uint64_t> remote_receipts;
    std::map<Uuid, Outcome> remote_outcomes;
    static const json::Record table;
};

// Strict.
struct RecoveryPick {
    std::string id, status;
    std::uint64_t downloaded = 0, created_at = 0;
    static const json::Record table;
};

// Enumerations with an alias, and records given as arrays.
struct Pin { std::uint64_t release_id = 0; std::string name; std::optional<std::string> executable; static const json::Record table; };
struct Recipe {
    std::optional<Cpu> cpu_requirement;
    std::optional<Profile> managed_profile;
    std::string format;
    std::vector<Pin> pins, historical;
    static const json::Record table;
};
struct Support { std::string mode; std::optional<Recipe> recipe; static const json::Record table; };
using Registry = std::map<std::string, Support>;

// A choice whose keys stand among those of the record that holds it, and one without a tag.
struct DraftTarget { std::string space_id; std::optional<std::string> listing_id; static const json::Record table; };
struct Pending { json::Value data; std::optional<DraftTarget> local_draft; static const json::Record table; };
struct Receipt { std::optional<std::string> state; std::optional<std::uint64_t> draft_number; static const json::Record table; };
struct Confirmed { Receipt receipt; static const json::Record table; };
struct RequestState : std::variant<Pending, Confirmed> { using variant::variant; static const json::Choice table; };
struct Request { std::string request_key; std::uint64_t created_at = 0; RequestState state; static const json::Record table; };
struct Journal { std::vector<Request> requests; std::vector<DraftTarget> drafts; static const json::Record table; };
struct StoredJournal : std::variant<Journal, std::vector<Request>> { using variant::variant; static const json::Choice table; };

// A tagged choice of strict records.
struct Save {
    std::optional<Uuid> id;
    std::string name, arguments;
    std::optional<std::string> working_directory;
    static const json::Record table;
};
struct Select { std::optional<Uuid> id; static const json::Record table; };
struct Remove { Uuid id; static const json::Record table; };
struct Change : std::variant<Save, Select, Remove> { using variant::variant; static const json::Choice table; };

// A choice with its tag and its content in keys of their own.
struct Game { std::string id; static const json::Record table; };
struct Discussion { std::string thread_id; std::optional<std::string> post_id; static const json::Record table; };
struct Search { std::map<std::string, std::string> parameters; static const json::Record table; };
struct LibraryTarget : std::variant<Game, Artwork, Discussion, Search> { using variant::variant; static const json::Choice table; };

// Containers with keys other than text.
struct Covers {
    std::map<Artwork, std::string> art;
    std::set<std::string> tags;
    std::set<Uuid> games;
    std::array<Pin, 2> two;
    static const json::Record table;
};

}

template <> inline constexpr json::Spelling json::names<samples::Cpu>[] = {"avx2", "ssse3-sse4.1"};
template <> inline constexpr json::Spelling json::names<samples::Profile>[] = {"stella", "lararadu", json::also("zararadu"), "kartraradu"};
template <> inline constexpr json::Spelling json::names<samples::Artwork>[] = {"card", "hero", "background", "logo"};
