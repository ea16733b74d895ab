/*
 * A restart may go on once uploads::Uploads and publishing::BuildUploads have both given a hold.
 * The test keeps a request of each unanswered, sees the hold refused, ends the work by a pause or
 * by ending the client, and then takes both holds together.
 */
#include "marketplace/publishing/builds.h"
#include "creator.h"
#include "support/desktop.h"
#include "support/pictures.h"
#include <thread>

TEST_CASE("a restart waits for what is being sent, and then nothing begins any more") {
    Creator creator;
    Desktop desktop;
    uploads::Uploads media(creator.store, creator.client, creator.folder.path);
    publishing::BuildUploads builds(creator.store, creator.client, *desktop.shell, creator.folder.path);
    const auto refusal = [](auto held) { return held ? "" : held.error().text; };
    const support::Reply silence{.fault = support::Reply::Fault::silent};

    write_text(creator.folder / "boat.png", png(100, 50));
    REQUIRE(media.confirm_account());
    const auto chosen = media.add_selection(creator.folder / "boat.png");
    creator.service.script("POST /api/project-media/upload-reserve", silence);
    const auto upload = media.begin(chosen->id, support::own_space.id, "paper-boats");
    REQUIRE(upload);
    CHECK(refusal(media.hold_for_restart()) == "Pause project media uploads before restarting the app.");
    REQUIRE(media.pause(*upload));
    CHECK(soon([&] { return media.hold_for_restart().has_value(); }));

    const publishing::ListingTarget target{creator.account_key, creator.new_key(), creator.new_key(), 1, 1, {}};
    creator.service.script("GET /api/marketplace/builds", silence);
    std::jthread choosing([&] { CHECK_FALSE(builds.choose(target)); });
    // The thread may not have begun its request yet, so the hold is asked for until it is refused.
    // A hold won too early is a temporary and is gone again at once.
    CHECK(soon([&] { return !builds.hold_for_restart(); }));
    CHECK(refusal(builds.hold_for_restart()) == "Finish or cancel the Marketplace build upload before restarting.");
    // Ending the client releases the unanswered request; without it the join below would wait for
    // a reply that does not come.
    creator.client.end();
    choosing.join();

    // Both results have names so that the two holds last until the check below.
    const auto no_media = media.hold_for_restart();
    const auto no_builds = builds.hold_for_restart();         // while the other is held
    CHECK((no_media && no_builds && creator.store.lock()));
}
