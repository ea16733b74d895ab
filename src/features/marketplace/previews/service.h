#pragma once
#include "downloads/private_archive.h"
#include "marketplace/previews/records.h"
#include "service/page_call.h"

// What the marketplace is asked about previews, always for the player who is signed in.
namespace previews {

Result<Recipe> request_recipe(service::PageCall& call, const std::string& publication_id);      // as it is told
Result<Recipe> fetch_reviewed_recipe(service::PageCall& call, const Target& target);            // one for the target

// The link to a preview's archive, as long as that is still what `recipe` says.
Result<downloads::ArchiveTicket> request_download(service::PageCall& call, const Recipe& recipe);

Result<History> fetch_save_history(service::PageCall& call, const Target& target);
Result<Release> find_release(const History& history, std::string_view publication_id);

}
