/*
 * Runs recordings and the replay buffer from start to end against scripts that stand for the
 * recorder, and checks the films, the list and the messages that remain. Filmer adds the steps
 * that the cases share: it opens the overlay, gives a command, goes back to the game, and then
 * reads the launcher's status and the captures folder. The scripts run in other processes, so
 * nearly every step waits with soon for a phase, a count of files or a message. A command given in
 * the overlay takes effect once the overlay is closed, and opening it again ends a recording but
 * pauses a replay buffer.
 */
#include "support/photographer.h"
#include <algorithm>

namespace {

// The words that come before the limits and the file's name in a recording's command. They are
// compared as a whole, so a changed or reordered option fails the case.
constexpr std::string_view words_of_film =
    "-hide_banner -loglevel error -probesize 32 -fpsprobesize 0 -f gdigrab -framerate 30 -draw_mouse 0 -i hwnd=1 -an "
    "-vf scale=1280:720:force_original_aspect_ratio=decrease,pad=ceil(iw/2)*2:ceil(ih/2)*2 -c:v libx264 "
    "-preset ultrafast -b:v 2500k -maxrate 4000k -bufsize 8000k -threads 2 -g 60 -keyint_min 60 -sc_threshold 0 "
    "-filter_threads 1 -pix_fmt yuv420p ";

// Films for as long as it is let: one file, or a piece each tenth of a second that looks like one of two seconds. It
// joins pieces too, to a film that tells to last 28 seconds.
constexpr std::string_view camera = R"sh(
for word; do [ "$before" = -segment_start_number ] && number=$word; [ "$before" = -i ] && list=$word; before=$word; done
case $* in
    *concat*)
        [ -e ../../../full ] && { echo No space left >&2; printf half > "$file"; exit 1; }
        printf '\0\0\0\044moov\0\0\0\034mvhd\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0\001\0\0\0\034' > "$file"
        cat $(sed "s/file '\(.*\)'/\1/" "$list") >> "$file"
        exit ;;
esac
echo "$@" >> ../words
case $* in
    *segment*)
        folder=$(dirname "$file")
        while :; do
            piece=$folder/$(printf part-%08d.ts "$number")
            printf "piece $number " > "$piece"
            touch -d "$((number * 2 + 2)) seconds" "$piece"
            number=$((number + 1))
            sleep 0.1
        done & ;;
    *) while :; do head -c 1000 /dev/zero >> "$file"; sleep 0.05; done & ;;
esac
read -r quit
kill $!)sh";

// Hides two functions of its bases: play also installs the recorder and sets the camera, and start
// gives a command. The cases therefore write Player::start when they mean a new start of the
// launcher.
struct Filmer : Photographer {
    bool play() {
        if (!Photographer::play()) return false;
        REQUIRE(in_overlay("overlay_recorder_install") == "null");
        record_with(camera);
        return true;
    }
    // Its film is there at once. But it has to write on, or it counts as a recorder that hangs.
    void film_at_once(std::string_view script) {
        // Lets the script live until a line arrives on its input or the input is closed, then ends
        // the loop that writes.
        constexpr std::string_view on = "while :; do printf . >> \"$file\"; sleep 0.2; done &\nread -r quit\nkill $!";
        record_with(fmt::format("{}\n{}", script, on));
    }
    void open_overlay() { REQUIRE(press_until([&] { return overlay().ends_with("focused"); })); }
    void close_overlay() { CHECK(in_overlay("overlay_close") == "null"); }
    // From the overlay, and back to the game.
    void start(std::string_view command, std::string_view options = R"({"replaySeconds":30})") {
        open_overlay();
        CHECK(in_overlay(command, fmt::format(R"({{"options":{}}})", options)) == "null");
        close_overlay();
    }
    std::string message() { return std::get<std::string>(status()["message"]); }
    bool has_phase(const char* phase) { return status()["phase"] == json::Value(phase); }
    bool has_ended() { return status()["recording"] == json::Value(false); }
    std::uint64_t seconds() { return json::Value(status()).whole("seconds").value(); }
    std::size_t films() {                                     // how often a recorder was started for the buffer
        const auto words = text_in(data() / "words");
        // The pattern part-%08d.ts puts one percent sign into the words of each recorder for the
        // buffer. The camera leaves before it notes its words when it joins pieces, so saving does
        // not count.
        return std::size_t(std::ranges::count(words, '%'));
    }
    bool has_buffered() {
        // The pieces lie in a session's folder below replay, hence the recursive search.
        return std::ranges::any_of(std::filesystem::recursive_directory_iterator(root / "replay"),
                                   [](auto& piece) { return piece.path().extension() == ".ts"; });
    }
    // Each of so many films has enough in it to be kept, and the launcher knows since when the last one runs.
    bool has_filmed(std::ptrdiff_t count) {
        // The count has to match exactly, so this also waits for scraps to be removed.
        return has_phase("capturing") && files() == count &&
               std::ranges::all_of(std::filesystem::directory_iterator(captures),
                                   [](auto& film) { return film.file_size() > 1'024; });
    }
    std::vector<std::string> kinds() {
        std::vector<std::string> kinds;
        const auto listing = json::read<json::Value>(in_overlay("overlay_capture_list")).value();
        for (auto& item : *listing.find<json::Array>("items")) kinds.push_back(*item.find<std::string>("kind"));
        return kinds;
    }
    // What the newest capture holds.
    std::string newest() {
        const auto listing = json::read<json::Value>(in_overlay("overlay_capture_list")).value();
        // The newest comes first. An empty list makes at throw, so a capture has to be there
        // already.
        const auto& item = listing.find<json::Array>("items")->at(0);
        // The name is built for a replay, so this does not find a recording.
        return text_in(captures / fmt::format("tolvu-replay-{}.mp4", *item.find<std::string>("id")));
    }
};

}

TEST_CASE("a recording holds what the player sees of the game until he leaves it or ends it") {
    Filmer player;
    if (!player.play()) return;
    CHECK(player.in_overlay("overlay_record_start") ==
          "! Launch a game through Tolvu or attach its running window before capturing.");
    // To stop when nothing runs is no error.
    CHECK(player.in_overlay("overlay_record_stop") == "null");

    player.start("overlay_record_start");
    REQUIRE(soon([&] { return player.has_phase("capturing"); }));
    CHECK(player.message() == "Recording this game window.");
    CHECK(player.in_overlay("overlay_recorder_install") == "! Stop captures before repairing the recorder.");
    REQUIRE(soon([&] { return player.has_filmed(1); }));
    const auto words = text_in(player.data() / "words");
    CHECK(words.starts_with(words_of_film));
    // A film ends after 3600 seconds, an hour, or at 2147483648 bytes, which are 2 GiB. The
    // fragments keep a film playable up to where it was broken off.
    CHECK(words.contains("-flush_packets 1 -t 3600 -fs 2147483648 "
                         "-movflags +frag_keyframe+empty_moov+default_base_moof " +
                         (player.captures / "tolvu-").native()));
    player.open_overlay();
    REQUIRE(soon([&] { return player.has_ended(); }));
    CHECK(player.message() ==
          "Recording ended when you switched away from the game. Saved to your captures.");
    CHECK(player.kinds() == std::vector<std::string>{"recording"});

    // The next one goes on in another film when the game's window changes its size.
    CHECK(player.in_overlay("overlay_record_start") == "null");
    CHECK(player.in_overlay("overlay_replay_start", R"({"options":{}})") ==
          "! Stop the current recording or replay buffer first.");
    // The overlay is still open, so the recording waits, yet it already keeps the replay buffer
    // from being started.
    CHECK(player.has_phase("armed"));
    player.close_overlay();
    REQUIRE(soon([&] { return player.has_filmed(2); }));
    // Lets the first film grow old enough to be kept when the size changes; without age it would
    // count as a scrap.
    player.launcher->look(R"("later":2000)");
    player.show(player.game, 1, "[0,0,1920,1080]");
    REQUIRE(soon([&] { return player.has_filmed(3); }));
    CHECK(player.message() == "The game's window changed its size, so the recording goes on in another film.");
    // The first film and the one that the new size ended are listed; the third is still being
    // written.
    CHECK(player.kinds().size() == 2);
    player.open_overlay();
    REQUIRE(soon([&] { return player.has_ended(); }));
    CHECK(player.message() == "Recording ended when you switched away from the game. Saved to your captures.");
    CHECK(player.kinds().size() == 3);

    REQUIRE(player.in_overlay("overlay_record_start") == "null");
    CHECK(player.in_overlay("overlay_record_stop") == "null");
    REQUIRE(soon([&] { return player.has_ended(); }));
    CHECK(player.message() == "Capture stopped.");
    // Stopped before the overlay was closed, this recording never filmed, so nothing is added to
    // the three.
    CHECK(player.kinds().size() == 3);
}

TEST_CASE("a window that is dragged to another size leaves no scraps of films, nor does a film without pictures") {
    Filmer player;
    if (!player.play()) return;
    const auto starts = [&] {
        const auto words = text_in(player.data() / "words");
        // The camera notes one line of words at each start, so the lines count the recorders.
        return std::ranges::count(words, '\n');
    };
    player.start("overlay_record_start");
    REQUIRE(soon([&] { return player.has_filmed(1); }));
    player.launcher->look(R"("later":2000)");
    for (const int pause : {1, 2, 3}) {
        player.show(player.game, 1, fmt::format("[0,0,{},720]", 1'000 + pause));
        // After the widths 1001, 1002 and 1003 there were 2, 3 and 4 starts, but always two films:
        // the first, which had age, and the one being written.
        REQUIRE(soon([&] { return starts() == 1 + pause && player.has_filmed(2); }));
    }
    player.open_overlay();
    REQUIRE(soon([&] { return player.has_ended(); }));
    CHECK(player.kinds().size() == 2);
    CHECK(player.files() == 2);

    // 803 bytes with a dot added five times a second stay below the 1024 that has_filmed asks for
    // during this case, so the waits below count files instead.
    player.film_at_once("head -c 803 /dev/zero > \"$file\"");
    const auto begin = [&] {
        // On the first round the overlay is open from the step before. The game is shown again in
        // its usual size, so that no change of size disturbs the new film.
        player.close_overlay();
        player.show(player.game);
        player.start("overlay_record_start");
        REQUIRE(soon([&] { return player.files() == 3; }));
    };
    begin();
    player.open_overlay();
    REQUIRE(soon([&] { return player.has_ended(); }));
    // The two films from above stay, and the one without pictures goes, here at a regular end and
    // below at the next start.
    CHECK(player.files() == 2);
    begin();
    player.Player::start();                                   // it was killed meanwhile
    CHECK(soon([&] { return player.files() == 2; }));
}

TEST_CASE("a recording leaves no scrap of a film behind when it ends soon after a change of the window's size") {
    Filmer player;
    if (!player.play()) return;
    // The camera's recordings are zeros that tell no length. These films do tell one, so the
    // launcher can see that the second is too short to keep.
    player.film_at_once(R"sh(                                 # each film plays for a second
printf '\0\0\0\044moov\0\0\0\034mvhd\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0\001\0\0\0\001' > "$file"
head -c 2000 /dev/zero >> "$file")sh");
    // Leaves two films behind the given number of older ones: one that had time to age, and one
    // just begun in the new size.
    const auto film_two_sizes = [&](std::ptrdiff_t before) {
        player.close_overlay();
        player.show(player.game);
        player.start("overlay_record_start");
        REQUIRE(soon([&] { return player.has_filmed(before + 1); }));
        player.launcher->look(R"("later":2000)");
        player.show(player.game, 1, "[0,0,1920,1080]");
        REQUIRE(soon([&] { return player.has_filmed(before + 2); }));
    };
    film_two_sizes(0);
    player.open_overlay();
    REQUIRE(soon([&] { return player.has_ended(); }));
    CHECK(player.message() == "Recording ended when you switched away from the game. Saved to your captures.");
    CHECK(player.kinds().size() == 1);
    // The second film told one second and was dropped, although the message speaks of the
    // recording as saved.
    CHECK(player.files() == 1);
    film_two_sizes(1);
    player.Player::start();                                   // it was killed meanwhile
    // Three films lay there when the launcher was killed: one from the first round and two from
    // this one. The scrap among them goes.
    CHECK(soon([&] { return player.files() == 2; }));
    CHECK(player.kinds().size() == 2);
}

TEST_CASE("the last moments are saved from the game or the overlay, and what was not saved goes when the player leaves") {
    Filmer player;
    if (!player.play()) return;
    player.start("overlay_replay_start");
    // This takes a moment and not half a minute, because the camera writes a piece each tenth of a
    // second and dates it two seconds after the last.
    REQUIRE(soon([&] { return player.seconds() == 30; }));
    REQUIRE(soon([&] { return player.launcher->look(R"("desktop":true)").contains("ctrl-shift-f10"); }));
    player.press("ctrl-shift-f10");
    REQUIRE(soon([&] { return player.kinds().size() == 1; }));
    const auto by_key = player.newest();
    // Each piece holds the letter p once, in its word "piece", and the head of the joined film has
    // none. 15 pieces of two seconds are the 30 that were asked for.
    CHECK(std::ranges::count(by_key, 'p') == 15);
    // The pieces come to 30 seconds but the joined film tells 28, so the length is read from the
    // film itself.
    CHECK(player.in_overlay("overlay_capture_list").contains(R"("seconds":28)"));
    CHECK(soon([&] { return player.message() == "Replay saved to your local captures."; }));

    player.open_overlay();
    REQUIRE(soon([&] { return player.has_phase("paused"); }));
    CHECK(player.message() == "Replay saved to your local captures.");
    CHECK(player.in_overlay("overlay_replay_save") == "null");
    const auto from_overlay = player.newest();
    // Both begin with the same head, so the comparison falls to the number of the first piece,
    // which is a later one in the second film.
    CHECK(from_overlay > by_key);
    player.close_overlay();
    REQUIRE(soon([&] { return player.has_phase("capturing"); }));
    // The pause did not empty the buffer; this is checked at once, before new pieces could fill
    // it.
    CHECK(player.seconds() == 30);

    player.open_overlay();
    CHECK(soon([&] { return player.message().starts_with("Replay paused in your overlay. Save the last moments"); }));
    player.show(player.game);                                 // a click on the game's frame, beside the overlay
    // Gives the launcher time to notice the click. There is no event to wait for, as the point is
    // that nothing happens.
    std::this_thread::sleep_for(std::chrono::milliseconds(800));
    CHECK(player.seconds() == 30);
    player.close_overlay();
    REQUIRE(soon([&] { return player.has_phase("capturing"); }));

    // It neither fills the time that the computer slept nor joins pictures of two sizes.
    REQUIRE(soon([&] { return player.films() == 3; }));
    player.launcher->look(R"("slept":60000)");
    CHECK(soon([&] { return player.films() == 4; }));
    CHECK(player.seconds() > 0);
    player.show(player.game, 1, "[0,0,1920,1080]");
    REQUIRE(soon([&] { return player.message().contains("changed its size"); }));
    REQUIRE(soon([&] { return player.films() == 5 && player.has_buffered(); }));

    // Another window comes to the front. The game's window behind it keeps its new size, so that
    // this is not taken for one more change of size.
    player.launcher->look(fmt::format(R"("desktop":{{"front":2,"windows":[{{"id":2,"pid":{}}},{{"id":1,"pid":{},)"
                                      R"("place":[0,0,1920,1080]}}]}})", ::getpid(), player.game));
    REQUIRE(soon([&] { return player.message() == "Replay paused outside the game. Unsaved buffer cleared."; }));
    CHECK(soon([&] { return player.seconds() == 0; }));
    // The key for saving is given back as soon as there is nothing left to save.
    CHECK(soon([&] { return !player.launcher->look(R"("desktop":true)").contains("ctrl-shift-f10"); }));
    CHECK(player.in_overlay("overlay_record_stop") == "null");
    REQUIRE(soon([&] { return player.has_ended(); }));
    CHECK(std::filesystem::is_empty(player.root / "replay"));
    CHECK(player.in_overlay("overlay_replay_save") == "! Start the replay buffer first.");
    // The two replays that were saved survive the clearing of the buffer.
    CHECK(player.files() == 2);
}

TEST_CASE("a recorder that fails ends with its words, and harms neither the buffer nor what was captured before") {
    Filmer player;
    if (!player.play()) return;
    // Starts a buffer with a recorder that fails, waits for the end and hands back what the player
    // is told.
    const auto ends_with = [&](std::string_view script) {
        player.record_with(script);
        player.start("overlay_replay_start");
        REQUIRE(soon([&] { return player.has_ended(); }));
        return player.message();
    };
    player.start("overlay_replay_start");
    REQUIRE(soon([&] { return player.seconds() > 4; }));
    player.open_overlay();
    REQUIRE(soon([&] { return player.has_phase("paused"); }));
    // The camera looks for this file when it joins pieces. It then writes half a film and fails,
    // as a full disk would make it do.
    write_text(player.data() / "full", "");
    const auto save = [&] { return player.in_overlay("overlay_replay_save"); };
    CHECK(save() == "! Replay could not be assembled. Your temporary buffer remains available. No space left\n");
    // The half film was removed again, while the pieces stayed, so the same command works once
    // there is room.
    CHECK(player.files() == 0);
    std::filesystem::remove(player.data() / "full");
    CHECK(save() == "null");
    CHECK(player.in_overlay("overlay_record_stop") == "null");
    REQUIRE(soon([&] { return player.has_ended(); }));

    player.record_with("exec sleep 60");
    CHECK(player.in_overlay("overlay_replay_start", R"({"options":{}})") == "null");
    player.close_overlay();
    REQUIRE(soon([&] { return player.has_phase("capturing"); }));
    // This recorder runs but writes no piece, so there is nothing to save yet.
    CHECK(save() == "! Let the replay buffer run for at least two seconds before saving.");
    // Each look lets some more time pass for the launcher, until it gives up on a recorder that
    // writes nothing.
    REQUIRE(soon([&] {                                        // it is looked at more than a hundred times
        player.launcher->look(R"("later":80)");
        return player.has_ended();
    }, std::chrono::seconds(60)));
    // The recorder said nothing, so nothing follows the sentence and its space.
    CHECK(player.message() == "The recorder stopped unexpectedly. ");

    CHECK(ends_with("echo no such window >&2; exit 1") == "The recorder stopped unexpectedly. no such window\n");
    // Of a million letters 700 are shown. The script exits after it has written them all, so they
    // have to be read even though they are not kept.
    CHECK(ends_with("head -c 1000000 /dev/zero | tr '\\0' x >&2; exit 1") ==
          "The recorder stopped unexpectedly. " + std::string(700, 'x'));
    CHECK(player.kinds() == std::vector<std::string>{"replay"});

    write_text(player.root / "captures.json", "[{");          // then the list fails too, which tells less
    player.record_with("head -c 2000 /dev/zero > \"$file\"; echo no room >&2; exit 1");
    player.start("overlay_record_start");
    REQUIRE(soon([&] { return player.has_ended(); }));
    // Both the recorder and the list fail here, and the recorder's own words are what the player
    // gets.
    CHECK(player.message() == "The recorder stopped unexpectedly. no room\n");
}

TEST_CASE("a film is listed, and once, when its launcher was killed or the list was damaged meanwhile") {
    Filmer player;
    if (!player.play()) return;
    player.film_at_once(R"sh(
        printf '\0\0\0\044moov\0\0\0\034mvhd\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0\001\0\0\0\034' > "$file"
        head -c 2000 /dev/zero >> "$file")sh");
    const auto list = [&] { return player("overlay_capture_list", R"({"gameId":"paper-boats","videos":true})"); };
    player.start("overlay_record_start");
    REQUIRE(soon([&] { return player.has_filmed(1); }));
    // Taken before the copy is made: with two films in the folder, the first that the iterator
    // gives could be either.
    const auto film = std::filesystem::directory_iterator(player.captures)->path();
    std::filesystem::copy(film, player.captures / "tolvu-0b0e8a5c-4b57-4c1e-9d2e-5f3f6a7b8c9d.mp4");      // somebody's
    player.Player::start();
    // The copy has a name of the same form, but the launcher did not make it, so it is not listed.
    REQUIRE(soon([&] { return player.kinds().size() == 1; }));
    CHECK(list().contains(R"("seconds":28)"));
    // Six letters, "tolvu-", stand before the id in the file's name.
    CHECK(list().contains(film.stem().native().substr(6)));

    const std::string index = text_in(player.root / "captures.json");
    write_text(player.root / "captures.json", "[{");
    player.show(player.game);
    player.start("overlay_record_start");
    // The film from before, the stranger's copy and the new one make three.
    REQUIRE(soon([&] { return player.has_filmed(3); }));
    player.open_overlay();
    const std::string damaged = "Local data could not be read. Keep a copy before repairing it.";
    REQUIRE(soon([&] { return player.message() == damaged; }));
    CHECK(list() == "! " + damaged);
    // The damaged list is left as it was, so that the player can still repair it.
    CHECK(text_in(player.root / "captures.json") == "[{");
    write_text(player.root / "captures.json", index);         // as the player has repaired it
    // The film that could not be listed is added once the list can be read again, without a new
    // start.
    CHECK(soon([&] { return player.kinds().size() == 2; }));
    // What the launcher had noted about unfinished films is cleared when they are listed, so that
    // none is listed twice.
    CHECK(soon([&] { return std::filesystem::is_empty(player.root / "unfinished"); }));
}

TEST_CASE("the recorder of a launcher that was killed is told once, so that it can finish its file") {
    Filmer player;
    // The camera is left out, because this case brings a recorder of its own.
    if (!player.Photographer::play()) return;
    REQUIRE(player.in_overlay("overlay_recorder_install") == "null");
    const auto program = player.home / "ffmpeg", told = player.data() / "told";
    // A signal sets left to 5, and the loop then runs five more rounds of a tenth of a second
    // before it writes "done". A second signal would add another "told".
    write_text(program, "#!/bin/bash\necho \"$@\" > ../words\ntrap 'echo told >> ../told; left=5' TERM\n"
                        "echo begun > ../told\n"
                        "while [ \"${left:-1}\" != 0 ]; do sleep 0.1; left=${left:+$((left - 1))}; done\n"
                        "echo done >> ../told\n");
    std::filesystem::permissions(program, std::filesystem::perms::owner_all);
    const std::string path = std::getenv("PATH");
    ::setenv("PATH", (player.home.path.native() + ":" + path).c_str(), 1);
    player.Player::start();
    ::setenv("PATH", path.c_str(), 1);
    player.show(player.game);
    player.start("overlay_record_start");
    // The trap is set before "begun" is written, so from here on a signal cannot miss it.
    REQUIRE(soon([&] { return text_in(told) == "begun\n"; }));
    player.Player::start();
    CHECK(soon([&] { return text_in(told).ends_with("done\n"); }));
    // One "told" means one signal, and "done" means that the recorder was given the time to
    // finish.
    CHECK(text_in(told) == "begun\ntold\ndone\n");
    // This recorder gets an option for the colours directly after libx264, where the words at the
    // top go on with -preset.
    CHECK(text_in(player.data() / "words").contains(" libx264 -colorspace smpte170m "));
}
