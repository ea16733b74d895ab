#pragma once
#include "files/files.h"
#include "uploads/records.h"

// The record of all uploads that were begun on this computer. It lets them go on after a restart.
namespace uploads {

// Makes the folder. An unusable journal is left as it is, and the sentence says what is wrong with it.
Result<std::vector<Upload>> load_journal(const files::Path& folder);
// The old list or the new one stands in the file at any moment.
Result<> save_journal(const files::Path& folder, const std::vector<Upload>& operations);

}
