#pragma once
#include "base/owned.h"
#include "preferences/records.h"
#include "store/document.h"

namespace preferences {

// What the library lock guards of the player's preferences.
struct State {
    store::Document<StoredPreferences> stored;

    const PreferencesDocument& document() const { return stored->document; }
    bool is_offline() const { return document().settings.offline; }
    // `edit` works on a copy, which counts once it was found valid and is written.
    template <class F> auto change(F&& edit) {
        return stored.change([&](StoredPreferences& next) { return edit(next.document); });
    }
};

Result<Owned<State>> load(const files::Path& data_folder);

}
