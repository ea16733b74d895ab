#include "capture/film_length.h"
#include <bit>

namespace capture {
namespace {

// An MP4 is made of boxes, some of which hold others. Each begins with its size and its name, of four bytes each.
constexpr std::size_t box_head = 8;
constexpr std::uint32_t largest_head = 4'194'304;             // of what describes a film; its pictures are never read

std::uint32_t number(std::string_view bytes, std::size_t at) {
    std::uint32_t value = 0;
    if (at + 4 <= bytes.size())
        for (const char byte : bytes.substr(at, 4)) value = value << 8 | std::uint8_t(byte);
    return value;
}

std::optional<std::string> read_at(const files::File& film, std::uint64_t place, std::size_t size) {
    std::string bytes(size, '\0');
    const auto read = film.read_at(place, std::as_writable_bytes(std::span(bytes)));
    return read && *read == size ? std::optional(std::move(bytes)) : std::nullopt;
}

// What the film's last box of that name holds. One that was broken off does not count.
std::string last_box(const files::File& film, std::string_view name) {
    const std::uint64_t end = film.size().value_or(0);
    std::uint64_t found = 0, place = 0;
    std::uint32_t size = 0;
    while (const auto head = read_at(film, place, box_head)) {
        const auto whole = number(*head, 0);
        if (whole < box_head || whole > end - place) break;
        if (head->ends_with(name)) found = place + box_head, size = whole - box_head;
        place += whole;
    }
    return size > largest_head ? "" : read_at(film, found, size).value_or("");
}

// What the first of these boxes with that name holds.
std::string_view find(std::string_view boxes, std::string_view name) {
    while (boxes.size() >= box_head) {
        const auto size = number(boxes, 0);
        if (size < box_head || size > boxes.size()) break;
        if (boxes.substr(4, 4) == name) return boxes.substr(box_head, size - box_head);
        boxes.remove_prefix(size);
    }
    return {};
}

// How long the pictures of a fragment show: one as long as the other, unless each tells.
std::uint64_t length_of_run(std::string_view track) {
    const auto run = find(track, "trun");
    const auto flags = number(run, 0), count = number(run, 4);
    if (!(flags & 0x100)) return std::uint64_t{count} * number(find(track, "tfhd"), 8);
    std::uint64_t length = 0;
    const std::size_t step = 4 * std::size_t(std::popcount(flags & 0xf00));
    for (std::size_t at = 8 + 4 * std::size_t(std::popcount(flags & 0x5)); at < run.size(); at += step)
        length += number(run, at);
    return length;
}

}

std::optional<std::chrono::milliseconds> film_length(const files::File& film) {
    const auto as_time = [](std::uint64_t units, std::uint32_t units_a_second) {
        return std::chrono::milliseconds(units_a_second ? units * 1'000 / units_a_second : 0);
    };
    const std::string movie = last_box(film, "moov");
    const auto header = find(movie, "mvhd");
    if (header.empty()) return std::nullopt;
    if (const auto length = number(header, 16)) return as_time(length, number(header, 12));

    // A recording is written in fragments, which play also when it is broken off. The last one tells when it begins.
    const std::string fragment = last_box(film, "moof");
    const auto pictures = find(fragment, "traf");
    const auto units_a_second = number(find(find(find(movie, "trak"), "mdia"), "mdhd"), 12);
    return as_time(number(find(pictures, "tfdt"), 8) + length_of_run(pictures), units_a_second);
}

}
