#pragma once
#include "media/service.h"
#include "shell/shell.h"

namespace media {

// Answers a page's request for a public file: raradu-media://localhost/ and the file's SHA-256. Waits for the disk and
// the network.
shell::MediaAnswer serve_public_media(State& media, const shell::MediaRequest& request);

// Whether the answer has to wait for the service: some of the file is still missing on this computer.
bool needs_service(State& media, const shell::MediaRequest& request);

// The digest that the address may name, for telling the pages how the file was reached.
std::string_view file_named_by(std::string_view address);

}
