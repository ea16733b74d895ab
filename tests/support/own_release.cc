#include "support/own_release.h"
#include "base/base64.h"
#include "base/clock.h"
#include "base/text.h"
#include "platform/processes.h"
#include "support/folder.h"
#include "support/project_media.h"
#include <fmt/format.h>

namespace support {
namespace {

using namespace std::chrono_literals;

// What the program says of itself. Empty when it is missing or cannot start.
std::string version_of(const std::filesystem::path& program) {
    const auto said = files::unnamed(std::filesystem::temp_directory_path());
    auto process = platform::Process::start({.program = program, .arguments = {"--version"}, .output = said->fd()});
    if (!process) return "";
    for (const auto patience = steady_now() + 10s; !process->has_ended() && steady_now() < patience;)
        std::this_thread::sleep_for(2ms);
    if (process->exit_code() != 0) return process->stop(), "";
    std::string version(64, '\0');
    version.resize(said->read_at(0, std::as_writable_bytes(std::span(version))).value_or(0));
    return std::string(trim(version));
}

}

OwnRelease::OwnRelease(std::filesystem::path program, Signer signer, std::string origin)
    : program(std::move(program)), signer(std::move(signer)), origin(std::move(origin)) {}

Reply OwnRelease::answer(const Asked& asked) const {
    const std::string version = version_of(program),
                      package = fmt::format("/rarozuv/releases/tolvu-rarozuv-{}-windows-x64-setup.exe", version);
    if (asked.path == package) return file_reply(asked, text_in(program));
    if (asked.path != "/rarozuv/latest.json") return refusal(404, "not_found", "There is no such release.");
    if (version.empty()) return {204};
    const json::Object file{{"url", origin + package},
                            {"signature", base64(signer.sign(text_in(program), "version:" + version))}};
    return json_reply(json::Object{{"version", version},
                                   {"notes", "This version was built on this computer."},
                                   {"platforms", json::Object{{"linux-x86_64", file}}}});
}

}
