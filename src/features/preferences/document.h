#pragma once
#include "base/owned.h"
#include "preferences/records.h"
#include "store/document.h"

namespace library { struct State; }

namespace preferences {

// What the library lock guards of the player's preferences.
struct State {
    store::Document<StoredPreferences> stored;
    ByGame<std::uint64_t> changed = {};                       // the revision that last changed what is kept of a game
    const library::State* library = nullptr;                  // tells which games the player still has

    const PreferencesDocument& document() const { return stored->document; }
    bool is_offline() const { return document().settings.offline; }
    // `edit` works on a copy, which counts once it was found valid and is written. Games that the player removed make
    // room for others.
    template <class F> auto change(F&& edit) {
        return change_stored([&](StoredPreferences& next) { return edit(next.document); });
    }
    template <class F> auto change_stored(F&& edit) {
        const auto before = stored.share();
        auto answer = stored.change([&](StoredPreferences& next) {
            auto edited = [&] {
                constexpr bool answers = !std::is_void_v<std::invoke_result_t<F, StoredPreferences&>>;
                if constexpr (answers) return edit(next);
                else return edit(next), Result<>();
            }();
            make_room(next.document);
            return edited;
        });
        if (before != stored.share()) note_changed_games(before->document);
        return answer;
    }

private:
    void make_room(PreferencesDocument& next) const;
    void note_changed_games(const PreferencesDocument& before);
};

// The document as the account sees it, with only those games that changed after the revision. No game that a page can
// show ever leaves it.
PreferencesDocument changes_since(const State& state, std::uint64_t revision, std::string_view account);

Result<Owned<State>> load(const files::Path& data_folder);

}
