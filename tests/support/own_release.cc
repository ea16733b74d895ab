/*
 * Serves an update feed made from one program file: a description of the newest version, and the
 * file itself as its package. Version and content are read anew for each request, so nothing has
 * to be told when the program is rebuilt.
 */
#include "support/own_release.h"
#include "base/base64.h"
#include "platform/program_version.h"
#include "support/folder.h"
#include "support/replies.h"
#include <fmt/format.h>

namespace support {

OwnRelease::OwnRelease(std::filesystem::path program, Signer signer, std::string origin)
    : program(std::move(program)), signer(std::move(signer)), origin(std::move(origin)) {}

Reply OwnRelease::answer(const Asked& asked) const {
    const std::string version = platform::version_of(program).value_or(""),
                      package = fmt::format("/rarozuv/releases/tolvu-rarozuv-{}-windows-x64-setup.exe", version);
    if (asked.path == package) return file_reply(asked, text_in(program));
    if (asked.path != "/rarozuv/latest.json") return refusal(404, "not_found", "There is no such release.");
    if (version.empty()) return {204};
    // The address uses the same `package` path that is compared above, so the link leads back
    // here. The signature covers the program's current bytes together with its version.
    const json::Object file{{"url", origin + package},
                            {"signature", base64(signer.sign(text_in(program), "version:" + version))}};
    return json_reply(json::Object{{"version", version},
                                   {"notes", "This version was built on this computer."},
                                   {"platforms", json::Object{{"linux-x86_64", file}}}});
}

}
