#pragma once
#include "base/result.h"
#include "preferences/records.h"
#include <span>

namespace preferences {

struct State;

// Drops from the record what the catalogue no longer knows.
Result<> normalize_discovery(Discovery& discovery);
Result<> validate_discovery(const Discovery& discovery);
// Whether tags may be excluded from the suggestions.
bool check_tag_list(std::span<const std::string> tags);

// The discovery record that applies to the account, and the document with it.
const Discovery& discovery_for_account(const StoredPreferences& stored, std::string_view account);
PreferencesDocument preferences_for_account(const StoredPreferences& stored, std::string_view account);
// Stores the document, and its discovery record as that of the account.
Result<> store_account_discovery(State& state, const std::string& account, PreferencesDocument document);

}
