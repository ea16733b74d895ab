/*
 * Loads the saved preferences, normalizes and checks them, and wraps them in a store document with
 * a check for later changes. Normalizing comes first, so that validation judges the form that is
 * kept, and games are listed on the wishlist only in a document that has passed.
 */
#include "preferences/document.h"
#include "base/text.h"
#include "preferences/artwork.h"
#include "preferences/discovery.h"
#include "preferences/validation.h"
#include "preferences/wishlist.h"
#include "store/state_files.h"

namespace preferences {

Result<Owned<State>> load(const files::Path& data_folder) {
    const auto& [name, limit] = store::preferences_file;
    const auto path = data_folder / name;
    auto stored = TRY(store::load_state_file<StoredPreferences>(path, limit));
    for (auto& [account, discovery] : stored.discovery_accounts) {
        if (!is_account_key(account)) return fail("Invalid saved Discovery account.");
        TRY(normalize_discovery(discovery));
        TRY(validate_discovery(discovery));
    }
    TRY(normalize_discovery(stored.document.discovery));
    TRY(validate_preferences(stored.document));
    for (auto& [id, game] : stored.document.games)
        if (game.wishlist) list_on_wishlist(stored.document, id);

    remove_unfinished_artwork(data_folder / "covers");
    // Looks at the main document only. The accounts are checked in the loop above, and
    // State::change does not hand them to an edit.
    auto check = [](const StoredPreferences& next) { return validate_preferences(next.document); };
    return Owned<State>::make(store::Document<StoredPreferences>(path, limit, check, std::move(stored)));
}

}
