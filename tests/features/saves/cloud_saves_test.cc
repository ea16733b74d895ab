/*
 * Drives cloud save requests through a Marine player and checks the reply together with what is
 * left in the slot files and in the cloud. Requests carry the digest or revision the caller last
 * saw, so a caller with an outdated view is refused instead of overwriting something newer. The
 * first two tests walk a few saves through upload, restore, history and recovery, where each step
 * builds on the state left by the one before and cannot be reordered. The last two run tables of
 * bad answers and bad arguments against a single player.
 */
#include "saves/device_sync.h"
#include "base/base64.h"
#include "saves/slot_write.h"
#include "support/marine.h"
#include <doctest/doctest.h>
#include <fmt/format.h>

using namespace saves;

namespace {

// The refusal when the localDigest sent does not match what is in the slot now. A null digest
// claims that the slot is empty, so it gets this reply too once a file is there.
constexpr const char* changed = "! The local save changed. Refresh to compare the current versions.";
const std::string one = doom_save("one"), two = doom_save("two");

}

TEST_CASE("a save goes up, is there on the next PC, and what it replaces there can be had back") {
    Marine player;
    write_text(player.slot(0), one);
    CHECK(player.ask("upload", player.upload(0, one)) == "! Turn on cloud saves first.");
    player.answer("configure", {{"enabled", true}});
    // The slot holds one while the request names the digest of two, as if the page had looked
    // before the game saved again.
    CHECK(player.ask("upload", player.upload(0, two)) == changed);
    player.answer("upload", player.upload(0, one));
    const std::string revision = player.listed("saves", "revision");
    // This upload names no earlier revision, which fits only an empty cloud slot. Replacing a
    // cloud save takes its current revision as the third argument of upload, as the next test
    // does.
    CHECK(player.ask("upload", player.upload(0, one)) == "! The cloud save changed.");
    CHECK(player.listed("localSaves", "label") == "one · E1M1");
    CHECK(read_device_sync(player.data(), player.key).value().base.at(0) == sha256_hex(one));

    // Removing the file turns this player into the next PC: the cloud has the save, the slot is
    // empty, and the null digest in the request says so.
    std::filesystem::remove(player.slot(0));
    const json::Object down{{"slot", 0}, {"revision", revision}, {"localDigest", nullptr}};
    CHECK(player.ask("restore", down) == R"({"previousLocalCopy":false,"restored":true,"slot":0})");
    CHECK(text_in(player.slot(0)) == one);

    // The same request that just worked is now out of date, because its null digest denies the
    // save that has appeared. Only naming the digest of two lets the restore replace it, and two
    // is then kept as the previous copy.
    write_text(player.slot(0), two);
    CHECK(player.ask("restore", down) == changed);
    player.answer("restore", {{"slot", 0}, {"revision", revision}, {"localDigest", sha256_hex(two)}});
    CHECK(player.listed("localSaves", "digest") == sha256_hex(one));
    CHECK(player.listed("previousLocalSaves", "digest") == sha256_hex(two));
    // Names both sides of the swap: the save expected in the slot and the copy to bring back. The
    // reply has previousLocalCopy true because one is set aside in its turn.
    const json::Object back{{"slot", 0}, {"localDigest", sha256_hex(one)}, {"backupDigest", sha256_hex(two)}};
    CHECK(player.ask("restore-local-backup", back) == R"({"previousLocalCopy":true,"restored":true,"slot":0})");
    CHECK(text_in(player.slot(0)) == two);
    const auto status = player.answer("status");
    CHECK(json::compact(*status.find("localHistory")).starts_with(R"({"0":[{"archivedAt":)"));
}

TEST_CASE("the cloud keeps older versions and what was set aside") {
    Marine player;
    player.answer("configure", {{"enabled", true}});
    write_text(player.slot(3), one);
    player.answer("upload", player.upload(3, one));
    write_text(player.slot(3), two);
    player.answer("upload", player.upload(3, two, player.listed("saves", "revision")));
    CHECK(player.listed("history", "digest") == sha256_hex(one));
    // Asked anew at each use, since uploads and promotions give the slot another revision and a
    // stored one would be refused as stale.
    const auto now = [&] { return json::Value(player.listed("saves", "revision")); };
    const auto older = [&] {
        return json::Object{{"slot", 3}, {"revision", now()}, {"previousRevision", player.listed("history", "revision")}};
    };
    auto to_here = older();
    to_here["localDigest"] = nullptr;                         // the page saw no save here
    // The refusal has to come before the cloud is touched, so the next check makes sure that two
    // is still the current cloud save.
    CHECK(player.ask("promote-history", to_here) == changed);
    CHECK(player.listed("saves", "digest") == sha256_hex(two));
    to_here["localDigest"] = sha256_hex(two);
    player.answer("promote-history", to_here);
    CHECK(player.listed("saves", "digest") == sha256_hex(one));
    // older is called again here because the promotion changed both revisions it reads. Removing
    // that single entry must leave the history empty.
    player.answer("delete-history", older());
    CHECK(player.listed("history", "digest") == "none");

    const std::string id = Uuid::random().text();
    player.answer("copy-slot", {{"slot", 3}, {"destinationSlot", 4}, {"revision", now()}});
    CHECK(player.ask("copy-slot", {{"slot", 3}, {"destinationSlot", 3}, {"revision", now()}}) ==
          "! Choose a different empty cloud slot.");
    player.answer("move-to-recovery", {{"id", id}, {"slot", 3}, {"previousRevision", now()}});
    CHECK(player.listed("recovery", "id") == id);
    // With slot 3 in recovery, the copy in slot 4 is the one cloud save left, so now() gives the
    // revision of slot 4.
    player.answer("delete", {{"slot", 4}, {"revision", now()}});
    CHECK(player.listed("saves", "digest") == "none");
    // The id is accepted in braces as well, and still finds the entry that was stored under the
    // plain form.
    player.answer("restore-from-recovery", {{"id", "{" + id + "}"}, {"slot", 3}});
    CHECK(player.listed("saves", "digest") == sha256_hex(one));
    CHECK(player.listed("recovery", "id") == "none");
    CHECK(player.ask("purge-recovery", {{"id", id}}) == "! This save is no longer kept.");
}

TEST_CASE("an answer that is wrong, or another account's, changes nothing here") {
    Marine player;
    write_text(player.slot(0), two);
    const Uuid revision = Uuid::random();
    // An answer in which the fields all agree with each other and with the request. Each case
    // copies it and replaces one field, so a refusal can be put down to that field alone.
    const json::Object good{{"accountKey", player.key}, {"slot", 0}, {"revision", revision.text()},
                            {"digest", sha256_hex(one)}, {"bytes", std::uint64_t(one.size())},
                            {"contents", base64(one)}};
    const std::string unverified = "! The cloud save could not be verified.";
    const std::tuple<const char*, json::Value, std::string> cases[] = {
        {"digest", sha256_hex(two), unverified},
        {"bytes", std::uint64_t(one.size() + 1), unverified},
        {"slot", 1, unverified},
        {"revision", Uuid::random().text(), unverified},
        {"contents", base64("no save"), unverified},
        {"contents", "*", "! The cloud save could not be decoded."},
        {"contents", nullptr, "! The cloud save was incomplete."},
        {"accountKey", std::string(32, '0'), R"(! {"code":"account_changed",)"},
        {"accountKey", player.key, ""},
    };
    for (auto& [field, value, refusal] : cases) {
        json::Object answer = good;
        answer[field] = value;
        player.service.script("POST /api/cloud-saves/download", {200, json::compact(json::Value(answer))});
        const auto told =
            player.ask("restore", {{"slot", 0}, {"revision", revision.text()}, {"localDigest", sha256_hex(two)}});
        INFO(field << ": " << told);
        // Every text starts with an empty refusal, so for the good answer this proves nothing and
        // the slot's content below is the real check.
        CHECK(told.starts_with(refusal));
        CHECK(text_in(player.slot(0)) == (refusal.empty() ? one : two));
    }
}

TEST_CASE("each argument of a cloud save request is checked before anything happens") {
    Marine player;
    const std::string slot = "! Choose a valid save slot.", digest = "! Refresh the local save and choose it again.";
    // The account key is judged before the action: download is refused for its key first, and is
    // called unknown only when the key is not at fault. Slot 8 is refused because slot numbers go
    // from 7 to 10, and 3.0 because it is not an integer.
    const std::tuple<const char*, json::Object, std::string> cases[] = {
        {"upload", {{"accountKey", std::string(32, 'A')}}, "! Open cloud saves from your signed-in account."},
        {"download", {{"accountKey", "x"}}, "! Open cloud saves from your signed-in account."},
        {"download", {}, "! Unknown cloud save action."},
        {"upload", {{"slot", 8}}, slot},
        {"upload", {{"slot", 3.0}}, slot},
        {"upload", {{"slot", -3}}, slot},
        {"upload", {{"slot", 3}}, digest},
        {"restore", {{"slot", 3}, {"localDigest", std::string(64, 'A')}}, digest},
        {"restore-local-backup", {{"slot", 3}, {"localDigest", nullptr}}, changed},
        {"move-to-recovery", {{"id", Uuid::random().text()}}, slot},
        {"restore-from-recovery", {{"id", "x"}}, "! Choose a recovery entry."},
        {"set-device-sync", {{"enabled", "yes"}}, "! Choose whether to sync automatically on this PC."},
        {"set-device-sync", {{"enabled", true}}, "! Enable cloud saves for Freedoom Phase 1 first."},
    };
    for (auto& [action, data, refusal] : cases) {
        INFO(action);
        CHECK(player.ask(action, data) == refusal);
    }
    player.answer("configure", {{"enabled", true}});
    player.answer("set-device-sync", {{"enabled", true}});
    CHECK(read_device_sync(player.data(), player.key).value().automatic);
    // Turning cloud saves off must also end automatic sync on this PC, so that turning them on
    // again does not silently resume it.
    player.answer("configure", {{"enabled", false}});
    CHECK_FALSE(read_device_sync(player.data(), player.key).value().automatic);
}
