#pragma once
#include "base/result.h"
#include "preferences/records.h"

// The part of the preferences that can leave this computer: how the library looks, and the collections with their
// games.
namespace preferences {

// This computer's layout. Games that its catalogue does not know are taken from the collections of `base`.
Result<Layout> build_portable_layout(const PreferencesDocument& document, const Layout* base = nullptr);
// The document with another layout. Games that the catalogue does not know keep their places in collections that stay.
Result<PreferencesDocument> apply_portable_layout(PreferencesDocument document, const Layout& layout);

}
