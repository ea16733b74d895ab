/*
 * Covers the two gates a gallery page passes: reading its JSON, where form and types are strict,
 * and validation, where its parts have to agree with each other and with the project asked for.
 * Both start from the page that `sample` builds and change one thing at a time, so a refusal can
 * be traced to that change. The last test covers `find_gallery_file`, which finds a file or its
 * thumbnail by digest.
 */
#include "media/validation.h"
#include "support/published_media.h"
#include <doctest/doctest.h>

using namespace media;

namespace {

// The cases below rely on this order: asset 0 is the picture with a thumbnail, 1 the video, 2 its
// captions, and the first two items show the picture and the video.
Document sample() {
    auto picture = support::published(1, "image", "picture").asset;
    picture.metadata.thumbnail = {sha256_hex("small"), 5, "image/webp", 320, 180};
    return support::gallery_page("angband", {picture, support::published(2, "video", "film").asset,
                                             support::published(3, "captions", "words").asset});
}

}

TEST_CASE("a page reads strictly, passes over what it does not know, and is written the same each time") {
    const std::string text = json::compact(sample());
    CHECK(text.ends_with(R"("contentVersion":"cccccccccccccccccccccccccccccccc"}],"nextCursor":null})"));
    CHECK(text.contains(R"("duration":12.0,)"));
    CHECK(text.contains(R"("creator":{"id":"0000004d-0000-4000-8000-000000000000","title":"Robin's harbour","slug":"robin"})"));
    const auto with = [&](std::string_view old, std::string_view fresh) {
        std::string changed = text;
        const auto place = changed.find(old);
        // A row whose old text does not occur would change nothing and prove nothing, so it stops
        // the test.
        REQUIRE(place != changed.npos);
        const auto read = json::read<Document>(changed.replace(place, old.size(), fresh));
        // An empty string means that the page was refused.
        return read ? json::compact(*read) : "";
    };
    // Replaces nothing by nothing, so the page is merely read and written once.
    CHECK(with("", "") == text);
    // The cursor is left out and an unknown member stands in its place. Its doubled key is no
    // matter because the member is passed over, and the absent cursor is written as null again.
    CHECK(with(R"("nextCursor":null)", R"("more":{"a":1,"a":2})") == text);
    CHECK(with(R"("duration":12.0)", R"("duration":12)") == text);
    CHECK(with(R"("warnings":["flashing"])", R"("warnings":["flashing"],"category":null)") == text);
    // A doubled key is refused in a member that is known. Null is no value for `captions`, though
    // `category` above took it as absent, and `1.0` does not pass for the integer 1.
    for (auto [old, fresh] : std::vector<std::pair<std::string_view, std::string_view>>{
             {R"("schemaVersion":1)", R"("schemaVersion":1.0)"},
             {R"("schemaVersion":1)", R"("schemaVersion":-1)"},
             {R"("schemaVersion":1)", R"("schemaVersion":1,"schemaVersion":1)"},
             {R"("warnings":["flashing"])", R"("warnings":["flashing"],"captions":null)"},
             {R"("spoiler":false)", R"("spoil":false)"},
             {R"("nextCursor":null})", R"("nextCursor":null}])"}}) {
        CAPTURE(fresh);
        CHECK(with(old, fresh) == "");
    }
}

TEST_CASE("a page is used only when all of it holds together") {
    REQUIRE(validate_public_media_document(sample(), "angband"));
    struct Case { const char* what; bool is_valid; void (*change)(Document&, Gallery&); };
    // Most limits are tried from both sides: a cursor may have 4096 characters but not none, a
    // video may last 10800 seconds, which is three hours, but not half a second more. The picture
    // of 33554433 bytes is one over 32 MiB. The film lasts 12 seconds, so a last cue at 13.001
    // lies past its end.
    const Case cases[] = {
        {"no galleries", true, [](auto& page, auto&) { page.galleries.clear(); }},
        {"later schema", false, [](auto& page, auto&) { page.schema_version = 2; }},
        {"space in the time", true, [](auto& page, auto&) { page.captured_at = "2026-03-02 10:00:00+01:00"; }},
        {"no time", false, [](auto& page, auto&) { page.captured_at = "2026-03-02"; }},
        {"longest cursor", true, [](auto& page, auto&) { page.next_cursor = std::string(4'096, '_'); }},
        {"empty cursor", false, [](auto& page, auto&) { page.next_cursor = ""; }},
        {"same gallery twice", false, [](auto& page, auto&) { page.galleries.push_back(Gallery(page.galleries[0])); }},
        {"file again elsewhere", true, [](auto& page, auto&) {
            // Adding a gallery can move the others in memory and leave the second parameter
            // dangling, so these cases go through `page` again. The copy needs an id of its own,
            // since the same id twice is refused.
            page.galleries.push_back(Gallery(page.galleries[0])), page.galleries[1].id = support::uuid(2);
        }},
        {"file told otherwise elsewhere", false, [](auto& page, auto&) {
            page.galleries.push_back(Gallery(page.galleries[0])), page.galleries[1].id = support::uuid(2);
            // One byte of difference makes the two galleries disagree about the same file.
            ++page.galleries[1].assets[1].size_bytes;
        }},
        {"other project", false, [](auto&, auto& gallery) { gallery.project_id = "nethack"; }},
        {"number 0", false, [](auto&, auto& gallery) { gallery.number = 0; }},
        {"other creator", false, [](auto&, auto& gallery) { gallery.creator.id = gallery.id; }},
        {"empty slug", true, [](auto&, auto& gallery) { gallery.creator.slug = ""; }},
        {"file for nothing", false, [](auto&, auto& gallery) {
            // No item refers to this file.
            gallery.assets.push_back(support::published(9, "image", "unused").asset);
        }},
        {"same item twice", false, [](auto&, auto& gallery) {
            gallery.document.items.push_back(Item(gallery.document.items[0]));
        }},
        {"picture as a video", false, [](auto&, auto& gallery) { gallery.document.items[0].kind = "video"; }},
        {"picture with a category", false, [](auto&, auto& gallery) { gallery.document.items[0].category = "teaser"; }},
        {"video without one", false, [](auto&, auto& gallery) { gallery.document.items[1].category.reset(); }},
        {"video as a poster", false, [](auto&, auto& gallery) {
            // The poster is a file that exists in the gallery, but it is the video itself and not
            // a picture.
            gallery.document.items[1].poster_id = gallery.assets[1].id;
        }},
        {"one-letter platform", false, [](auto&, auto& gallery) { gallery.document.items[0].platform = "X"; }},
        {"no platform needed", true, [](auto&, auto& gallery) {
            // An empty platform goes together with the promotional context, so both are changed at
            // once.
            gallery.document.items[0].platform = "", gallery.document.items[0].context = "promotional";
        }},
        {"plain source", false, [](auto&, auto& gallery) { gallery.document.items[0].source_url = "http://a.example/"; }},
        {"warning twice", false, [](auto&, auto& gallery) { gallery.document.items[0].warnings = {"gore", "gore"}; }},
        {"unnamed language", false, [](auto&, auto& gallery) { gallery.document.items[1].captions[0].language = "und"; }},
        {"captions after the end", false, [](auto&, auto& gallery) { gallery.assets[2].metadata.last_cue_end = 13.001; }},
        {"longest video", true, [](auto&, auto& gallery) { gallery.assets[1].metadata.duration = 10'800; }},
        {"too long a video", false, [](auto&, auto& gallery) { gallery.assets[1].metadata.duration = 10'800.5; }},
        {"video that starts slowly", false, [](auto&, auto& gallery) { gallery.assets[1].metadata.fast_start = false; }},
        {"thumbnail on its side", false, [](auto&, auto& gallery) {
            // 320 by 180 becomes 180 by 320: the numbers are the same, but the shape no longer
            // fits.
            std::swap(gallery.assets[0].metadata.thumbnail->width, gallery.assets[0].metadata.thumbnail->height);
        }},
        {"thumbnail of a video", false, [](auto&, auto& gallery) {
            gallery.assets[1].metadata.thumbnail = gallery.assets[0].metadata.thumbnail;
        }},
        {"empty file", false, [](auto&, auto& gallery) { gallery.assets[0].size_bytes = 0; }},
        {"too large a picture", false, [](auto&, auto& gallery) { gallery.assets[0].size_bytes = 33'554'433; }},
    };
    for (auto& [what, is_valid, change] : cases) {
        CAPTURE(what);
        // Built anew for each case, so that no change carries over into the next.
        Document page = sample();
        change(page, page.galleries[0]);
        CHECK(validate_public_media_document(page, "angband").has_value() == is_valid);
    }
    // The page and the caller name the same project here, and that alone does not make it valid.
    CHECK_FALSE(validate_public_media_document(support::gallery_page("no-such-project", {}), "no-such-project"));
}

TEST_CASE("a thumbnail's digest finds a picture of its own") {
    const Asset picture = sample().galleries[0].assets[0];
    // The file's own digest gives back the file unchanged, thumbnail included.
    CHECK(find_gallery_file(picture.sha256, picture) == picture);
    const Asset small = find_gallery_file(sha256_hex("small"), picture).value();
    // The thumbnail becomes a file in its own right: it keeps the picture's id, takes its digest,
    // size, type and dimensions from the thumbnail's details, and has no thumbnail itself.
    CHECK(small == Asset{picture.id, "image", sha256_hex("small"), 5, {.mime = "image/webp", .width = 320, .height = 180}});
    // The result has to pass the same check as a file that a gallery lists.
    CHECK(is_valid_public_asset(small));
    CHECK_FALSE(find_gallery_file(sha256_hex("other"), picture));
}
