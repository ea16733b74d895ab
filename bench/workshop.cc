/*
 * Measures the compatibility check of a new texture pack against the packs already in a folder.
 * One folder gets 900 small packs and is checked within this process; another gets 64 packs of the
 * largest size and is checked by the program started anew, beside unzip reading the same
 * databases. Both folders are filled before their check and have the same layout, with the
 * installed packs in `mods` and the new one in `incoming.part`.
 */
#include "games.h"
#include "measure.h"
#include "support/folder.h"
#include "support/packs.h"
#include "workshop/compatibility.h"
#include "workshop/held.h"

// A texture pack is held against all others before it goes live. The player waits for it.
namespace {

// As large as they may be: 100,000 textures, which share 25,000 pictures.
std::string largest_pack(std::uint64_t first_hash) {
    // Texture i uses picture i % 25,000, so textures 0, 25,000, 50,000 and 75,000 share one.
    // Multiplying by an odd number modulo 2^64 never maps two values to one, so all hashes within
    // a pack differ, and so do those of packs whose ranges from `first_hash` do not overlap.
    constexpr int mappings = 100'000, pictures = 25'000;
    std::vector<ZipMember> members = {{"rt64.json", R"({"textures":[)", true}};
    std::string& database = members[0].content;
    for (std::uint64_t i = 0; i < mappings; ++i)
        database += fmt::format(R"({}{{"path":"a/{}","hashes":{{"rt64":"{:016x}"}}}})", i ? "," : "", i % pictures,
                                (first_hash + i) * 0x9e3779b97f4a7c15);
    database += "]}";
    // Only now may `members` grow: that can move its elements, and `database` refers into the
    // first of them.
    for (int i = 0; i < pictures; ++i) members.push_back({fmt::format("a/{}.png", i), ""});
    return make_zip(members);
}

Result<> check(const std::filesystem::path& folder) {
    TRY(workshop::check_pack_compatibility({.staged = folder / "incoming.part", .pack_file = folder / "mods/new.rtz",
                                            .game_id = "mm"}));
    return {};
}

void fill(const std::filesystem::path& folder, int packs, const std::string& pack, const std::string& staged) {
    std::filesystem::create_directories(folder / "mods");
    for (int i = 0; i < packs; ++i) write_text(folder / "mods" / fmt::format("{}.rtz", i), pack);
    write_text(folder / "incoming.part", staged);
}

}

// A process of its own shows how much memory the check takes.
int check_packs_once(const char* folder) {
    // The peak is read before and after, so the second number printed is only what the check adds
    // to it.
    const long before = peak_memory();
    const auto begin = steady_now();
    const auto checked = check(folder);
    if (!checked) return fmt::print(stderr, "{}\n", checked.error().text), 1;
    fmt::print("{} {}\n", seconds_since(begin), (peak_memory() - before) / 1024);
    return 0;
}

void workshop_benchmarks() {
    const auto self = std::filesystem::read_symlink("/proc/self/exe");
    TemporaryFolder folder;
    // The folder names below and the paths in the shell command are relative to this folder.
    std::filesystem::current_path(folder.path);
    fill("small", 900, make_texture_pack({1, 2, 3}), make_texture_pack({4}));
    measure("Checking a pack against 900 small ones", 0, [] { (void)check("small"); });

    if (!are_installed({"unzip"})) {
        fmt::print("Checking large packs is compared with unzip, which `./launcher bench` installs.\n");
        return;
    }
    // The installed packs hash 0 to 99,999 and the new one 1,000,000 to 1,099,999, so they have no
    // texture hash in common and no early match can shorten the comparison.
    fill("large", 64, largest_pack(0), largest_pack(1'000'000));
    Comparison::head("Checking a pack");
    Comparison checking;
    for (int round = 0; round < 5; ++round) {
        checking.add_plain("for pack in large/mods/*; do unzip -p $pack rt64.json; done >/dev/null");
        checking.add_own(self.native() + " workshop large");
    }
    checking.print("Against 64 of the largest", 1.5);
}
