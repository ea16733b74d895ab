/*
 * Checks how the folder of replay pieces is listed, trimmed, measured and removed. Buffer writes
 * pieces whose times lie two seconds apart, because lengths are reckoned from those times; the
 * content is the same four letters in each. In the long case every step goes on from what the one
 * before left in the folder, so the numbers depend on the order.
 */
#include "capture/replay.h"
#include "support/folder.h"
#include <doctest/doctest.h>
#include <fmt/format.h>

using namespace capture;
namespace fs = std::filesystem;
using namespace std::chrono_literals;

namespace {

constexpr const char* id = "0b0c1d9e-3f50-4c1e-9a2f-7d1f0c6b5a41";

struct Buffer {
    TemporaryFolder root;
    const Path folder = make_replay_folder(root.path, id).value();
    const fs::file_time_type begin = fs::file_time_type::clock::now();
    Beginnings begun;

    void fill(int from, int to) const {
        for (; from <= to; ++from) {
            const Path piece = folder / fmt::format("part-{:08}.ts", from);
            write_text(piece, "film");
            fs::last_write_time(piece, begin + std::chrono::seconds(2 * from));
        }
    }
    // The comma makes the removal run first and the look at the folder second.
    bool is_removed_at_start() const { return remove_replay_leftovers(root.path), !fs::exists(folder); }
};

std::string sentence(const auto& result) { return result ? "" : result.error().text; }

}

TEST_CASE("a recorder finds the replay buffer on a disk with a percent sign in its name") {
    CHECK(replay_pieces("/media/100% Games") == "/media/100%% Games/part-%08d.ts");
}

TEST_CASE("a replay buffer keeps its length and three pieces, the newest") {
    Buffer buffer;
    CHECK(list_replay_pieces(buffer.folder)->empty());
    buffer.fill(0, 39);
    write_text(buffer.folder / "part-12a.ts", "");
    const auto kept = rotate_replay_pieces(buffer.folder, 60, buffer.begun).value();
    // 60 seconds are 30 pieces of two, and three more make 33: numbers 7 to 39.
    CHECK(kept.size() == 33);
    CHECK(kept.front().filename() == "part-00000007.ts");
    CHECK(number_after(kept) == 40);
    CHECK(list_replay_pieces(buffer.folder) == kept);

    // Six that the player broke off after half a second do not push others out.
    CHECK(seconds_of(kept, buffer.begun) == 66);
    for (int at = 20; at < 32; at += 2)
        fs::last_write_time(kept[std::size_t(at)], fs::last_write_time(kept[std::size_t(at - 1)]) + 500ms);
    // Six pieces lose 1.5 seconds each: 66 - 9 = 57. Those after them now follow by 3.5 seconds,
    // but still count as two.
    CHECK(seconds_of(kept, buffer.begun) == 57);
    // What the player broke off at once was no longer because of the pause before it.
    const auto from = kept.size() - 1;
    buffer.begun[39] = fs::last_write_time(kept[from]) - 100ms;
    // Piece 39 counts 0.1 seconds instead of two, which makes 55.1, told as 55.
    CHECK(seconds_of(kept, buffer.begun) == 55);
    buffer.begun.clear();
    buffer.fill(40, 49);
    // Pieces 13 to 49 last 37 * 2 - 9 = 65 seconds. One more would make 67, above the 66 of 33
    // whole pieces.
    CHECK(rotate_replay_pieces(buffer.folder, 60, buffer.begun)->size() == 37);

    // Pieces 48 and 49 go, so 35 of the 37 stay.
    REQUIRE(clear_replay_pieces(buffer.folder, 48));
    CHECK(list_replay_pieces(buffer.folder)->size() == 35);
    fs::resize_file(buffer.folder / "part-00000030.ts", 134'217'728);
    CHECK(sentence(rotate_replay_pieces(buffer.folder, 60, buffer.begun)) ==
          "Replay buffer reached its 128 MiB limit and was stopped.");
    fs::create_symlink("/etc/passwd", buffer.folder / "part-00000050.ts");
    // Piece 30 is still too large here, so the link is told ahead of the size.
    CHECK(sentence(rotate_replay_pieces(buffer.folder, 60, buffer.begun)) == "Replay cache is unsafe.");
    fs::remove_all(buffer.folder);
    CHECK(sentence(list_replay_pieces(buffer.folder)) == "Replay cache unavailable.");
}

TEST_CASE("the replay buffer of a launcher that was killed goes at the next start, but nothing else") {
    const Buffer buffer;
    buffer.fill(0, 60);
    write_text(buffer.folder / "list-1.txt", "");

    const Path stranger = buffer.folder / "holiday.ts", owner = buffer.folder / "owner.json";
    write_text(stranger, "");
    CHECK_FALSE(buffer.is_removed_at_start());
    fs::remove(stranger);
    fs::create_directory(buffer.folder / "part-00000099.ts");
    CHECK_FALSE(buffer.is_removed_at_start());
    fs::remove(buffer.folder / "part-00000099.ts");
    const auto told = text_in(owner);
    write_text(owner, R"({"purpose":"tolvu-replay-buffer","directory":"session-another"})");
    CHECK_FALSE(buffer.is_removed_at_start());
    // None of the three refusals took a piece away: 0 to 60 are still there.
    CHECK(list_replay_pieces(buffer.folder)->size() == 61);
    write_text(owner, told);
    CHECK(buffer.is_removed_at_start());
}
