/*
 * Reads and writes the registry of subscribed mods as a JSON state file, and holds one in memory
 * when it could not be written. The free functions go straight to the file. The class puts
 * `unwritten` before them, so that a load prefers the registry that the disk refused, until a save
 * succeeds.
 */
#include "mods/subscriptions.h"
#include "store/state_files.h"

namespace mods {

constinit const json::Record Subscription::table = {"Subscription", json::strict, {
    json::required("subscribed", &Subscription::subscribed),
    json::required("version", &Subscription::version),
    json::required("status", &Subscription::status),
    json::required("checkedAt", &Subscription::checked_at),
    json::required("error", &Subscription::error)}};

constinit const json::Record Registry::table = {"Registry", json::strict, {
    json::required("entries", &Registry::entries)}};

static Result<files::Path> subscription_registry_path(const files::Path& data_folder) {
    files::Path path = data_folder / store::source_mods_file.name;
    if (store::is_redirected(path)) return fail("The mod subscription registry is not a normal file.");
    return path;
}

Result<Registry> load_subscription_registry(const files::Path& data_folder) {
    return store::load_state_file<Registry>(TRY(subscription_registry_path(data_folder)),
                                            store::source_mods_file.limit);
}

Result<> save_subscription_registry(const files::Path& data_folder, const Registry& registry) {
    return store::write_state_file(TRY(subscription_registry_path(data_folder)), registry,
                                   store::source_mods_file.limit);
}

Result<Registry> Subscriptions::load(const files::Path& data_folder) const {
    // Held while the file is read too, so no load falls between the write and the reset in `save`.
    const auto kept = TRY(unwritten.lock());
    return *kept ? Result<Registry>(**kept) : load_subscription_registry(data_folder);
}

Result<> Subscriptions::save(const files::Path& data_folder, const Registry& registry) {
    const auto kept = TRY(unwritten.lock());
    TRY(save_subscription_registry(data_folder, registry));
    // Reached only after a successful write: a failed one returns above and leaves an earlier kept
    // registry in force.
    kept->reset();
    return {};
}

Result<> Subscriptions::record(const files::Path& data_folder, const Registry& registry) {
    auto saved = save(data_folder, registry);
    // `save` has given its lock back by now, so it can be taken again. The caller still gets the
    // error of the save, although the registry counts from here on.
    if (!saved) *TRY(unwritten.lock()) = registry;
    return saved;
}

}
