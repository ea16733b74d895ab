#include "capture/film_length.h"
#include "platform/processes.h"
#include "support/folder.h"
#include <doctest/doctest.h>
#include <fmt/format.h>

namespace {

// Of a film that the system's recorder makes so.
std::optional<std::int64_t> length_of(const files::Path& film, std::string_view words) {
    const auto made = fmt::format("ffmpeg -loglevel error -y {} -preset ultrafast '{}'", words, film.native());
    REQUIRE(std::system(made.c_str()) == 0);
    const auto length = capture::film_length(files::open(film).value());
    return length ? std::optional(length->count()) : std::nullopt;
}

}

TEST_CASE("a film tells how long it plays, whole or in fragments") {
    const TemporaryFolder folder;
    const auto film = folder / "film.mp4", part = folder / "part.mp4";
    write_text(film, "no film");
    CHECK_FALSE(capture::film_length(files::open(film).value()));
    if (!platform::is_installed("ffmpeg")) return;

    const std::string pictures = "-f lavfi -i testsrc2=s=320x180:r=30 -t 4.7",
                      fragments = " -g 60 -movflags +frag_keyframe+empty_moov+default_base_moof";
    CHECK(length_of(film, pictures) == 4'700);
    CHECK(length_of(part, pictures + fragments) == 4'700);
    // Broken off while the last fragment is written, it plays up to there.
    const std::string whole = text_in(part);
    write_text(part, whole.substr(0, whole.rfind("moof") + 100));
    CHECK(capture::film_length(files::open(part).value())->count() == 4'000);
    // Pictures that come late show for longer.
    CHECK(length_of(part, pictures + " -vf select='not(eq(mod(n\\,7)\\,3))' -fps_mode vfr" + fragments) == 4'700);
    // A recorder that is asked for what lies behind the end makes a film without a picture.
    CHECK(length_of(part, fmt::format("-ss 6 -i '{}' -t 1", film.native())) == 0);
}
