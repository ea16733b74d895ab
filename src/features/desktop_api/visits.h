#pragma once
#include "files/files.h"
#include <functional>
#include <optional>
#include <string>

// The port of one program. Whoever comes says one line, gets one back and leaves. Only the first line counts, and only
// when it can be JSON: so a web page, whose requests begin in other ways, gets nowhere.
namespace desktop_api {

inline constexpr int most_visitors = 32;                      // at a time; others wait outside

// What a line is answered; an empty one stands for all that cannot be one. Nothing ends the service.
using Answer = std::function<std::optional<std::string>(std::string_view line)>;

// Listens to all visitors at once, so that a silent one delays nobody, and answers them one after the other.
// Ends at once when the port is shut; sleeps while nobody is there.
void serve_visitors(const files::File& port, const Answer& answer);

}
