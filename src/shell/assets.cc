/*
 * Serves the pages from Brotli-packed tables inside the program. A request's path is looked up,
 * unpacked and sent with a content type; HTML also gets its security policy, which includes the
 * hashes of that page's scripts.
 */
#include "shell/assets.h"
#include "base/embedded.h"
#include "base/freed_by.h"
#include "shell/configuration.h"
#include <brotli/decode.h>
#include <fmt/format.h>

extern "C" const Embedded assets[], page_scripts[];           // made by tools/pack-pages.mjs

namespace shell {

namespace {

std::string_view look_up(const Embedded* table, std::string_view key) {
    // Callers write a leading slash, the tables have none. Without the slash, or without an entry,
    // the result is an empty view, which `unpack` turns into nothing because the decoder still
    // wants input.
    const Embedded* found = key.starts_with('/') ? find_embedded(table, key.substr(1)) : nullptr;
    return found ? found->text() : std::string_view();
}

std::string_view content_type(std::string_view path) {
    static constexpr std::pair<std::string_view, std::string_view> types[] = {
        {".html", "text/html; charset=utf-8"}, {".js", "text/javascript; charset=utf-8"}, {".css", "text/css; charset=utf-8"},
        {".json", "application/json"}, {".txt", "text/plain; charset=utf-8"}, {".svg", "image/svg+xml"}, {".webp", "image/webp"},
        {".png", "image/png"}, {".avif", "image/avif"}, {".ico", "image/x-icon"}, {".woff2", "font/woff2"}, {".ttf", "font/ttf"}};
    // The comparison minds upper and lower case, and an unlisted ending falls through to plain
    // bytes.
    for (auto& [ending, type] : types) if (path.ends_with(ending)) return type;
    return "application/octet-stream";
}

}

std::optional<std::string> unpack(std::string_view brotli) {
    std::unique_ptr<BrotliDecoderState, FreedBy<BrotliDecoderDestroyInstance>> decoder(
        BrotliDecoderCreateInstance(nullptr, nullptr, nullptr));
    auto* next = reinterpret_cast<const std::uint8_t*>(brotli.data());
    std::size_t left = brotli.size();
    for (std::string unpacked;;) {
        std::size_t no_room = 0, ready = 0;                   // the decoder keeps its output until it is taken
        auto state = BrotliDecoderDecompressStream(decoder.get(), &left, &next, &no_room, nullptr, nullptr);
        // With `ready` at 0 the decoder hands over all it has. That memory is its own and lasts
        // only until the next call, so it is copied at once.
        auto* output = BrotliDecoderTakeOutput(decoder.get(), &ready);
        unpacked.append(reinterpret_cast<const char*>(output), ready);
        if (state == BROTLI_DECODER_RESULT_SUCCESS) return unpacked;
        // The whole input was given at the start, so a wish for more means that it is cut short.
        // That ends the loop just as an error does.
        if (state != BROTLI_DECODER_RESULT_NEEDS_MORE_OUTPUT) return std::nullopt;
    }
}

std::optional<std::string> asset(std::string_view key) { return unpack(look_up(assets, key)); }

std::string_view script_hashes(std::string_view page) { return look_up(page_scripts, page); }

std::string_view handler_name(std::string_view scheme, std::string_view path) {
    // "/media/a.png" gives "/media/". For "/index.html" no second slash is found, npos + 1 wraps
    // to 0, and the name is empty.
    return scheme == page_scheme ? path.substr(0, path.find('/', 1) + 1) : scheme;
}

MediaAnswer serve_page(std::string_view path) {
    // Must come first: a query or fragment would spoil the lookup, the content type and the script
    // hashes alike.
    path = path.substr(0, path.find_first_of("?#"));
    auto content = asset(path);
    if (!content) return {.status = 404, .headers = {{"content-type", "text/plain"}}, .body = "There is no such page."};
    MediaAnswer answer = {.headers = {{"content-type", std::string(content_type(path))}}, .body = std::move(*content)};
    if (path.ends_with(".html"))
        answer.headers.emplace("content-security-policy", fmt::format("{}; script-src 'self' {}", page_policy, script_hashes(path)));
    return answer;
}

}
