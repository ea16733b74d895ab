/*
 * Turns text into HTML: one function escapes characters that mean something in markup, the other
 * puts a title and content into a fixed page.
 */
#include "support/site.h"
#include <fmt/format.h>

namespace support {

std::string escape_html(std::string_view text) {
    std::string escaped;
    for (char c : text) {
        // Written as a number, so "<" becomes "&#60;". Each character is looked at once, so the
        // "&" of an escape is not escaped again.
        if (std::string_view("&<>\"'").contains(c)) escaped += fmt::format("&#{};", int{c});
        else escaped += c;
    }
    return escaped;
}

std::string html_page(std::string_view title, std::string_view content) {
    // Braces of the style sheet are doubled for fmt. Title and content go in as they are, the
    // title twice, so a caller escapes any plain text first.
    constexpr const char* page = R"(<!doctype html>
<html lang="en"><meta charset="utf-8"><meta name="viewport" content="width=device-width"><title>{0}</title>
<style>
  :root {{ color-scheme: dark; font: 16px/1.5 system-ui, sans-serif; background: #0d0d0f; color: #fff }}
  body {{ min-height: 100svh; margin: 0; display: grid; place-items: center }}
  main {{ width: min(100% - 48px, 480px) }}
  p, small {{ color: #b0b0b0 }}
  button {{ font: inherit; width: 100%; padding: 14px; border: 0; border-radius: 10px; cursor: pointer }}
  button {{ background: #21d2ed; color: #09090b }}
  .row {{ display: grid; grid-template-columns: 1fr auto; gap: 4px 16px; align-items: center; margin: 16px 0 }}
  .row button {{ padding: 8px 16px }}
</style>
<main><h1>{0}</h1>{1}</main>
)";
    return fmt::format(page, title, content);
}

}
