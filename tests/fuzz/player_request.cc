#include "fuzz/targets.h"
#include "shell/player_request.h"

// What anybody on this computer may send to the media port.
void fuzz_player_request(std::string_view input) {
    const auto asked = shell::read_player_request(input, 4000);
    if (!asked) return;
    must(input.starts_with("GET /") && input.contains("127.0.0.1:4000"));
    must(asked->address.starts_with("raradu-media://localhost/") ||
         asked->address.starts_with("raradu-private://localhost/"));
    must(asked->address.find_first_of(" \r\n") == std::string::npos && !asked->key.contains('/'));
}
