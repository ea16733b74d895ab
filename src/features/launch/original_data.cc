#include "launch/original_data.h"
#include "base/text.h"
#include "catalogue/recipes.h"
#include "files/guards.h"
#include "launch/left_running.h"
#include "library/document.h"
#include "platform/runner.h"
#include "storage/busy.h"
#include <algorithm>

namespace launch {

using enum PreparationStatus::Kind;

constinit const json::Record PreparationStatus::table = {"PreparationStatus", json::strict, {
    json::required("gameId", &PreparationStatus::game_id),
    json::required("status", &PreparationStatus::status),
    json::required("seconds", &PreparationStatus::seconds),
    json::required("message", &PreparationStatus::message)}};

namespace {

constexpr std::uint64_t largest_image = 17'179'869'184, largest_log = 2'097'152, shown_log = 65'536;
constexpr const char* log_name = ".quellspire-setup.log";

const char* message_for(PreparationStatus::Kind status) {
    switch (status) {
        case preparing: return "Preparing your original ISO locally. Closing Tolvu cancels preparation.";
        case complete: return "Original data prepared by OpenGOAL. Your ISO was processed locally.";
        case failed: break;
    }
    return "Preparation stopped or failed. Check .quellspire-setup.log in the game folder and the developer's ISO "
           "requirements; no original data was uploaded.";
}

PreparationStatus status_of(const std::string& game, const Preparation& preparation, PreparationStatus::Kind status) {
    const auto passed = std::chrono::duration_cast<std::chrono::seconds>(steady_now() - preparation.start);
    return {game, status, std::uint64_t(passed.count()), message_for(status), preparation.start};
}

// The game as its extractor calls it.
Result<std::string> name_for_extractor(std::string_view game) {
    const auto* recipe = catalogue::installer_recipe(game);
    if (!recipe) return fail("This game has no managed data-preparation adapter.");
    if (!is_one_of(recipe->setup, {"jak1", "jak2"}))
        return fail("This project handles original-data selection in its own interface. See its setup instructions.");
    return recipe->setup;
}

Result<Path> validate_disc_image(const Path& chosen) {
    const auto refusal = fail("Choose a local PS2 .iso file smaller than 16 GB.");
    files::Failure failure;
    const Path image = std::filesystem::canonical(chosen, failure);
    if (failure) return fail("The selected ISO is unavailable.");
    TRY(files::validate_local_folder(image.parent_path()));
    if (ascii_lower(image.extension().native()) != ".iso" || files::kind_of(image) != files::Kind::file) return refusal;
    const auto size = std::filesystem::file_size(image, failure);
    if (failure) return fail("ISO unavailable.");
    if (size > largest_image) return refusal;
    return image;
}

// As it was installed. Reads the whole program.
Result<Path> verified_extractor(const library::Entry* entry) {
    if (!entry) return fail("Install the OpenGOAL engine first.");
    if (!entry->managed) return fail("Use a managed OpenGOAL installation.");
    const auto& installed = entry->managed->current;
    const auto file = std::ranges::find_if(
        installed.files, [](auto& file) { return same_ignoring_ascii_case(file.path, "extractor.exe"); });
    if (file == installed.files.end()) return fail("The installed extractor is not in the verified manifest.");
    const auto program =
        TRY(files::validate_windows_executable(TRY(files::join_archive_entry(installed.root, file->path))));
    if (program.sha256 != file->sha256)
        return fail("The extractor changed. Repair the engine before preparing original data.");
    return program.path;
}

Result<Preparation> start(const platform::Runner& runner, platform::Command command) {
    auto file = files::create(command.folder / log_name, false);
    if (!file) return fail("Could not create a local preparation log.");
    Preparation preparation{.log = std::make_unique<platform::OutputLog>(std::move(*file), largest_log)};
    preparation.log->connect(command);
    const auto refusal = [](std::string code) {
        return fail("Windows could not start the verified extractor.", std::move(code));
    };
    auto process = runner.start(command);
    if (!process) return refusal(process.error().code);
    preparation.process = std::move(*process);
    if (!preparation.log->follow(preparation.process)) return preparation.process.stop(), refusal("");
    return preparation;
}

// The game may have left the library by now.
Result<> mark_prepared(Core& core, std::string_view game) {
    const library::Entry* entry = core.library->find(game);
    if (!entry || !entry->managed) return {};
    library::Entry prepared = *entry;
    prepared.managed->current.data_prepared = true;
    return put_library_entry(*core.library, std::move(prepared));
}

}

bool needs_disc_image(std::string_view game) { return name_for_extractor(game).has_value(); }

Result<> check_preparable(const Core& core, std::string_view game) {
    TRY(storage::ensure_game_not_busy(core, game));
    const auto* recipe = catalogue::installer_recipe(game);
    if (!recipe || recipe->setup.empty())
        return fail("This project selects its original files through its own setup interface.");
    return {};
}

Result<std::uint32_t> start_preparation(Store& store, const std::string& game, const Path& disc_image) {
    auto core = TRY(store.lock());
    TRY(storage::ensure_game_not_busy(*core, game));
    const std::string name = TRY(name_for_extractor(game));
    const auto entry = core->library->share(game);
    const auto runner = platform::Runner::find(core->launch->configuration_folder);
    const storage::Operation starting(store, *core, game);    // nobody changes the engine meanwhile
    core.release();

    const Path image = TRY(validate_disc_image(disc_image)), extractor = TRY(verified_extractor(entry.get()));
    Preparation preparation = TRY(start(
        runner, {extractor, {"--game", name, runner.spell(image)}, entry->managed->current.root}));
    const auto pid = preparation.process.id().pid;

    auto core_again = store.lock();
    if (!core_again) return preparation.process.stop(), std::unexpected(std::move(core_again.error()));
    State& state = *(*core_again)->launch;
    state.ended_preparations.erase(game);
    state.preparations.insert_or_assign(game, std::move(preparation));
    remember_running_games(**core_again);
    return pid;
}

Result<> cancel_preparation(Core& core, std::string game) {
    const auto found = core.launch->preparations.find(game);
    if (found == core.launch->preparations.end()) return fail("Preparation has already ended.");
    if (!found->second.process.stop()) return fail("Could not stop the extractor.");
    return {};
}

void collect_finished_preparations(Core& core) {
    State& state = *core.launch;
    const std::size_t before = state.preparations.size();
    for (auto next = state.preparations.begin(); next != state.preparations.end();) {
        const auto one = next++;
        auto& [game, preparation] = *one;
        if (!preparation.process.has_ended() || !preparation.log->is_complete()) continue;
        auto status = preparation.process.exit_code() == 0 ? complete : failed;
        if (status == complete) {
            state.preparation_failure.reset();
            if (auto marked = mark_prepared(core, game); !marked)
                state.preparation_failure = std::move(marked.error().text), status = failed;
        }
        state.ended_preparations[game] = status_of(game, preparation, status);
        state.preparations.erase(one);
    }
    if (state.preparations.size() != before) remember_running_games(core);
}

void end_preparations(Core& core) {
    collect_finished_preparations(core);
    for (auto& [game, preparation] : core.launch->preparations) preparation.process.stop();
    core.launch->preparations.clear();
}

std::vector<PreparationStatus> preparations(const Core& core) {
    std::vector<PreparationStatus> all;
    for (auto& [game, ended] : core.launch->ended_preparations) all.push_back(ended);
    for (auto& [game, preparation] : core.launch->preparations) all.push_back(status_of(game, preparation, preparing));
    return all;
}

shell::MediaAnswer show_setup_log(Store& store, std::string_view address) {
    const std::string_view game = address.substr(0, address.find('?')).substr(setup_log_addresses.size());
    std::shared_ptr<const library::Entry> entry;
    if (auto core = store.lock()) entry = (*core)->library->share(game);
    if (!entry || !entry->managed) return {.status = 404};
    auto log = files::open(entry->managed->current.root / log_name);
    const auto size = log ? log->size() : std::unexpected(log.error());
    if (!size) return {.status = 404};
    std::string end(std::min(*size, shown_log), '\0');
    const auto count = log->read_at(*size - end.size(), std::as_writable_bytes(std::span(end)));
    end.resize(count.value_or(0));
    return {.headers = {{"content-type", "text/plain; charset=utf-8"}}, .body = std::move(end)};
}

}
