/*
 * Builds the page that explains a refused first page, whole within a data address, so that nothing
 * has to be loaded for it. The player opens the text and later compares it with the address the
 * browser reports, to know its own page again.
 */
#include "web_gaming/refusal_page.h"
#include <fmt/format.h>

namespace web_gaming {
namespace {

// A format string: braces of the style sheet are doubled, and the two single pairs take heading
// and help.
constexpr std::string_view page = R"html(<!doctype html><title>Tolvu</title><style>
body {{ margin: 0; min-height: 100vh; display: grid; place-content: center; text-align: center; background: #0d0d0f;
    color: #a8a39b; font: 15px/1.6 system-ui, sans-serif; overflow-wrap: anywhere }}
h1 {{ margin: 0 32px; font-size: 20px; font-weight: 500; color: #ece9e3 }}
p {{ margin: 16px auto; max-width: 500px }}
</style><h1>{}</h1><p>{}</p>)html";

// Enough for text between tags, not for attributes: "<" becomes "&#60;".
std::string escaped(std::string_view text) {
    std::string result;
    for (const char c : text)
        if (c == '<' || c == '&') result += fmt::format("&#{};", int(c));
        else result += c;
    return result;
}

// The target is a copy, so the caller's rule stays as it is.
bool would_be_free_to_visit(Target target, const Address& page) {
    target.rule = Target::Rule::public_web;
    return may_visit(target, page);
}

}

std::string refusal_page(const Target& target, const Address& refused) {
    const std::string what = fmt::format("{} wants to go to {}{}", target.title, refused.origin(), refused.path);
    // The advice is given only where it would help: a page that is not https, say, stays refused
    // under the wider rule too.
    const std::string_view help =
        target.rule == Target::Rule::own_site && would_be_free_to_visit(target, refused)
            ? "It was pinned to stay on its own site. To let it go there, change it in Tolvu: tick “It may lead to "
              "other sites”, then play again."
            : "That is outside of where it may lead.";
    // Encoded as a whole, or the "#" of the first colour would end the page there.
    return "data:text/html;charset=utf-8," + encode_component(fmt::format(page, escaped(what), help));
}

}
