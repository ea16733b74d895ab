/*
 * Makes a game's data by running the extractor of its installed engine on the player's disc image.
 * start_preparation claims the game, checks image and program, starts the extractor and registers
 * it in the launch state; a background thread then follows it in see_through, and outcome_of
 * records the result. The store's lock is held while shared state is read or changed, but not
 * during the slow checks or while the extractor runs. The log written beside the engine is what
 * show_setup_log serves.
 */
#include "launch/original_data.h"
#include "base/text.h"
#include "catalogue/recipes.h"
#include "files/guards.h"
#include "launch/left_running.h"
#include "library/document.h"
#include "platform/output_log.h"
#include "platform/runner.h"
#include "storage/game_work.h"
#include <algorithm>

namespace launch {

using storage::WorkKind, storage::WorkState;

constinit const json::Record PreparationStatus::table = {"PreparationStatus", json::strict, {
    json::required("gameId", &PreparationStatus::game_id),
    json::required("status", &PreparationStatus::status),
    json::required("seconds", &PreparationStatus::seconds),
    json::required("message", &PreparationStatus::message)}};

namespace {

// In bytes: 16 GiB, 2 MiB and 64 KiB.
constexpr std::uint64_t largest_image = 17'179'869'184, largest_log = 2'097'152, shown_log = 65'536;
// Lies in the engine's folder. Both start and show_setup_log use this name, so they must agree on
// that folder too.
constexpr const char* log_name = ".quellspire-setup.log";

constexpr const char *not_started = "Windows could not start the verified extractor.",
                     *goes_on = "Preparing your original ISO locally. Closing Tolvu cancels preparation.",
                     *done = "Original data prepared by OpenGOAL. Your ISO was processed locally.",
                     *not_done = "Preparation stopped or failed. Check .quellspire-setup.log in the game folder and "
                                   "the developer's ISO requirements; no original data was uploaded.";

// The game as its extractor calls it.
Result<std::string> name_for_extractor(std::string_view game) {
    const auto* recipe = catalogue::installer_recipe(game);
    if (!recipe) return fail("This game has no managed data-preparation adapter.");
    // The recipe's setup is itself the name that the extractor takes, and only these two are known
    // to it here.
    if (!is_one_of(recipe->setup, {"jak1", "jak2"}))
        return fail("This project handles original-data selection in its own interface. See its setup instructions.");
    return recipe->setup;
}

Result<Path> validate_disc_image(const Path& chosen) {
    const auto refusal = fail("Choose a local PS2 .iso file smaller than 16 GB.");
    files::Failure failure;
    // Resolves links and fails for a missing file, so the checks below look at the real file and
    // not at a link to it.
    const Path image = std::filesystem::canonical(chosen, failure);
    if (failure) return fail("The selected ISO is unavailable.");
    TRY(files::validate_local_folder(image.parent_path()));
    if (ascii_lower(image.extension().native()) != ".iso" || files::kind_of(image) != files::Kind::file) return refusal;
    const auto size = std::filesystem::file_size(image, failure);
    if (failure) return fail("ISO unavailable.");
    // An image of exactly 17,179,869,184 bytes still passes.
    if (size > largest_image) return refusal;
    return image;
}

// As it was installed. Reads the whole program.
Result<Path> verified_extractor(const library::Entry* entry) {
    if (!entry) return fail("Install the OpenGOAL engine first.");
    if (!entry->now.managed) return fail("Use a managed OpenGOAL installation.");
    const auto& installed = entry->now.managed->current;
    // The manifest's path must be "extractor.exe" as a whole, in whatever case; one in a subfolder
    // does not match.
    const auto file = std::ranges::find_if(
        installed.files, [](auto& file) { return same_ignoring_ascii_case(file.path, "extractor.exe"); });
    if (file == installed.files.end()) return fail("The installed extractor is not in the verified manifest.");
    const auto program =
        TRY(files::validate_windows_executable(TRY(files::join_archive_entry(installed.root, file->path))));
    // Compared with the digest in the installation's manifest, so a program replaced since then is
    // not run.
    if (program.sha256 != file->sha256)
        return fail("The extractor changed. Repair the engine before preparing original data.");
    return program.path;
}

// A program that makes a game's data, what it says, and the work that the player waits for.
struct Extraction {
    platform::Process program;
    platform::OutputLog log;
    // Empty when start returns; start_preparation fills it before see_through may use it.
    std::unique_ptr<storage::GameWork> work;
};

Result<std::shared_ptr<Extraction>> start(const platform::Runner& runner, platform::Command command) {
    auto file = files::create(command.folder / log_name, false);
    if (!file) return fail("Could not create a local preparation log.");
    platform::OutputLog log(std::move(*file), largest_log);
    // Must come before the start, since the output is connected through the command that the
    // runner is given.
    log.connect(command);
    auto program = runner.start(command);
    // The player gets a plain message, while the code of the underlying error is kept.
    if (!program) return fail(not_started, std::move(program.error().code));
    return std::make_shared<Extraction>(std::move(*program), std::move(log));
}

// The game may have left the library by now.
Result<> mark_prepared(Core& core, std::string_view game) {
    const library::Entry* entry = core.library->find(game);
    // A game that is gone or no longer managed has nothing to mark, and that counts as success.
    if (!entry || !entry->now.managed) return {};
    // Works on a copy, so the library's entry changes only through put_library_entry.
    library::Entry prepared = *entry;
    prepared.now.managed->current.data_prepared = true;
    return put_library_entry(*core.library, std::move(prepared));
}

Result<std::string> outcome_of(Store& store, const std::string& game, bool is_done) {
    auto core = TRY(store.lock());
    State& state = *core->launch;
    // Runs for failures as well, so the next start does not look for an extractor that has ended.
    // The file is rewritten only if something was removed.
    if (state.extractors.erase(game)) remember_running_games(*core);
    if (!is_done) return fail(not_done);
    const auto marked = mark_prepared(*core, game);
    // Keeps why the library could not be updated, and clears an earlier reason on success. A
    // failed extraction does not touch it.
    state.preparation_failure = marked ? std::nullopt : std::optional(marked.error().text);
    if (!marked) return fail(not_done);
    return done;
}

// Until the program has ended, whoever ends it.
void see_through(Store& store, const std::string& game, Extraction& extraction) {
    // Exit code 0 alone counts as success; a stopped program goes the same way and is reported
    // through outcome_of.
    auto& [program, log, work] = extraction;
    const std::stop_token stop = work->progress().cancel.get_token();
    {
        // Fires at once if cancelling was requested before this line. The inner scope ends it
        // before the exit code is read, and its destructor waits for a call that is still running
        // on another thread.
        const std::stop_callback end(stop, [&] { program.stop(); });
        log.follow(program, stop);
    }
    (void)work->end(outcome_of(store, game, program.exit_code() == 0));
}

}

bool needs_disc_image(std::string_view game) { return name_for_extractor(game).has_value(); }

Result<> check_preparable(const Core& core, std::string_view game) {
    TRY(storage::ensure_game_not_busy(core, game));
    // Asks only that the recipe names a setup; start_preparation is stricter and wants one of the
    // extractor's own names.
    const auto* recipe = catalogue::installer_recipe(game);
    if (!recipe || recipe->setup.empty())
        return fail("This project selects its original files through its own setup interface.");
    return {};
}

Result<std::uint32_t> start_preparation(Store& store, shell::Shell& shell, Background& background,
                                        const std::string& game, const Path& disc_image) {
    auto core = TRY(store.lock());
    TRY(storage::ensure_game_not_busy(*core, game));
    const std::string name = TRY(name_for_extractor(game));
    // The shared entry stays valid after the lock is released. It is null for a game that is not
    // in the library, which verified_extractor reports.
    const auto entry = core->library->share(game);
    const auto runner = platform::Runner::find(core->launch->configuration_folder);
    // Nobody changes the engine meanwhile.
    auto operation = std::make_unique<storage::BusyGame>(store, *core, game, background.ending());
    // Hashing the program and starting it can take long, and the rest of the launcher needs the
    // store meanwhile.
    core.release();

    const Path image = TRY(validate_disc_image(disc_image)), extractor = TRY(verified_extractor(entry.get()));
    // The program works in the engine's folder, which is also where the log goes.
    const auto extraction = TRY(start(
        runner, {extractor, {"--game", name, runner.spell(image)}, entry->now.managed->current.root}));
    const platform::ProgramId program = extraction->program.id();

    auto core_again = store.lock();
    // Nobody would look after the extractor without the state, so it is stopped.
    if (!core_again) return extraction->program.stop(), std::unexpected(std::move(core_again.error()));
    // The claim passes to the work, so the game stays busy until that ends.
    extraction->work = std::make_unique<storage::GameWork>(store, **core_again, shell, WorkKind::preparation, game,
                                                           std::move(operation));
    extraction->work->progress().message = goes_on;
    (*core_again)->launch->extractors[game] = program;
    // Written at once: if the launcher is killed from here on, the next start finds the extractor
    // and stops it.
    remember_running_games(**core_again);
    // Must precede the body, because outcome_of takes the lock itself and the body may run on this
    // very thread.
    core_again->release();

    // Shares ownership of the program, log and work, which so outlive this call. The store is held
    // by reference and has to outlive the thread.
    const auto body = [&store, game, extraction] { see_through(store, game, *extraction); };
    if (background.start("tolvu-extractor", body)) return program.pid;
    extraction->program.stop();
    // Without a thread, the stopped program is followed to its end here, so that the extractor is
    // unregistered and the work is closed as usual.
    body();
    return fail(not_started);
}

Result<> cancel_preparation(Core& core, std::string game) {
    // Only stops the program. The background thread notices the end, unregisters it and reports
    // the outcome.
    const auto extractor = core.launch->extractors.find(game);
    if (extractor == core.launch->extractors.end()) return fail("Preparation has already ended.");
    if (!stop_extractor(extractor->second)) return fail("Could not stop the extractor.");
    return {};
}

std::vector<PreparationStatus> preparations(const Core& core) {
    using enum PreparationStatus::Kind;
    std::vector<PreparationStatus> all;
    for (auto& work : storage::list_game_work(core)) {
        if (work.kind != WorkKind::preparation) continue;
        // A state other than running or complete is shown as failed.
        const auto status = work.state == WorkState::running ? preparing
                            : work.state == WorkState::complete ? complete : failed;
        all.push_back({work.game_id, status, work.seconds, work.message});
    }
    // Keeps the order within both groups: running A, complete B, failed C, running D become B, C,
    // A, D.
    std::ranges::stable_partition(all, [](auto& one) { return one.status != preparing; });
    return all;
}

shell::MediaAnswer show_setup_log(Store& store, std::string_view address) {
    // "/setup-logs/GAME?5" gives "GAME". The address must begin with the prefix, as substr throws
    // when it is shorter.
    const std::string_view game = address.substr(0, address.find('?')).substr(setup_log_addresses.size());
    std::shared_ptr<const library::Entry> entry;
    // The lock lasts for this statement only; the file is read without it, through the shared
    // entry.
    if (auto core = store.lock()) entry = (*core)->library->share(game);
    if (!entry || !entry->now.managed) return {.status = 404};
    auto log = files::open(entry->now.managed->current.root / log_name);
    const auto size = log ? log->size() : std::unexpected(log.error());
    if (!size) return {.status = 404};
    // Takes the end of the log: of 100,000 bytes, the last 65,536 from offset 34,464. The cut may
    // fall inside a line.
    std::string end(std::min(*size, shown_log), '\0');
    const auto count = log->read_at(*size - end.size(), std::as_writable_bytes(std::span(end)));
    // The log may be read short or not at all; the body then holds just what came, possibly
    // nothing.
    end.resize(count.value_or(0));
    return {.headers = {{"content-type", "text/plain; charset=utf-8"}}, .body = std::move(end)};
}

}
