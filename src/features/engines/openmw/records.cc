/*
 * Ties the fields of each record to the JSON keys under which they are read and written. A record
 * that holds others, as a Registry holds profiles and these hold choices, relies on the tables of
 * those types too. The key strings are the stored form: a member can be renamed freely, but
 * another key no longer fits files that exist. Being constinit, the tables are ready before any
 * dynamic initialization runs.
 */
#include "engines/openmw/records.h"
#include "json/table.h"

namespace engines::openmw {

// The plugins are left out when there is no list, which means that all plugins of the package
// load.
constinit const json::Record Choice::table = {"Choice", json::strict, {
    json::required("id", &Choice::id),
    json::required("version", &Choice::version),
    json::required("enabled", &Choice::enabled),
    json::defaulted("plugins", &Choice::plugins).unless_empty()}};

constinit const json::Record Profile::table = {"Profile", json::strict, {
    json::required("id", &Profile::id),
    json::required("name", &Profile::name),
    json::required("gameId", &Profile::game_id),
    json::required("mods", &Profile::mods)}};

constinit const json::Record FileRecord::table = {"FileRecord", json::strict, {
    json::required("path", &FileRecord::path),
    json::required("bytes", &FileRecord::bytes),
    json::required("sha256", &FileRecord::sha256)}};

// The views point into the strings of `files`, in the same order. They must not outlive that
// vector or be used after it changes, so a temporary will not do as the argument.
std::vector<std::string_view> paths_of(const std::vector<FileRecord>& files) {
    std::vector<std::string_view> paths;
    for (auto& file : files) paths.push_back(file.path);
    return paths;
}

// Here "plugins" is a map from each plugin to its masters, whereas the same key in Choice and
// Component holds a plain list of names.
constinit const json::Record Package::table = {"Package", json::strict, {
    json::required("id", &Package::id),
    json::required("title", &Package::title),
    json::required("gameId", &Package::game_id),
    json::required("version", &Package::version),
    json::required("archiveSha256", &Package::archive_sha256),
    json::required("dataRoot", &Package::data_root),
    json::required("files", &Package::files),
    json::required("plugins", &Package::plugins),
    json::required("archives", &Package::archives)}};

// The history is the one key that is not required, so a registry without it has no retained
// versions.
constinit const json::Record Registry::table = {"Registry", json::strict, {
    json::required("revision", &Registry::revision),
    json::required("profiles", &Registry::profiles),
    json::required("packages", &Registry::packages),
    json::defaulted("history", &Registry::history),
    json::required("dataPaths", &Registry::data_paths)}};

constinit const json::Record Component::table = {"Component", json::strict, {
    json::required("id", &Component::id),
    json::required("label", &Component::label),
    json::required("files", &Component::files),
    json::required("plugins", &Component::plugins)}};

constinit const json::Record Plan::table = {"Plan", json::strict, {
    json::required("token", &Plan::token),
    json::required("title", &Plan::title),
    json::required("format", &Plan::format),
    json::required("components", &Plan::components),
    json::required("warnings", &Plan::warnings),
    json::required("skippedFiles", &Plan::skipped_files),
    json::required("profileId", &Plan::profile_id),
    json::required("modId", &Plan::mod_id),
    json::defaulted("taken", &Plan::taken).unless_empty()}};

// The profile, the mod and the revision stand beside the plan, which has its own profile and mod
// keys.
constinit const json::Record Pending::table = {"Pending", json::strict, {
    json::required("plan", &Pending::plan),
    json::required("sourceSha256", &Pending::source_sha256),
    json::required("files", &Pending::files),
    json::required("profileId", &Pending::profile_id),
    json::required("modId", &Pending::mod_id),
    json::required("revision", &Pending::revision)}};

}
