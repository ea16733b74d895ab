#pragma once
#include "base/clock.h"
#include "base/cursor.h"
#include "platform/processes.h"
#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <fmt/format.h>
#include <fstream>
#include <random>
#include <stdexcept>
#include <string>
#include <sys/resource.h>
#include <vector>

// Work on whole games is compared with the tools that a player would use in its place.

// Fills files as games have them: a third of what this system's own hold, and the rest as dense as pictures and music.
class Material {
public:
    void fill(const std::filesystem::path& path, std::uint64_t size) {
        std::filesystem::create_directories(path.parent_path());
        std::ofstream file(path, std::ios::binary);
        for (std::string part; size > 0; size -= part.size()) {
            part = ++parts % 3 ? dense() : existing();
            part.resize(std::min<std::uint64_t>(part.size(), size));
            file << part;
        }
    }

private:
    static constexpr std::size_t piece = 65'536;

    std::string existing() {
        std::string part(piece, '\0');
        while (true) {
            file.read(part.data(), piece);
            if (file.gcount() > 0) return part.substr(0, std::size_t(file.gcount()));
            while (next != std::filesystem::recursive_directory_iterator() &&
                   !(next->is_regular_file() && !next->is_symlink()))
                ++next;
            file = std::ifstream(next->path(), std::ios::binary);
            ++next;
        }
    }
    std::string dense() {
        std::string part;
        while (part.size() < piece) append_number<std::uint64_t>(part, random());
        return part;
    }

    std::filesystem::recursive_directory_iterator next{"/usr/lib",
                                                       std::filesystem::directory_options::skip_permission_denied};
    std::ifstream file;
    std::mt19937_64 random;
    int parts = 0;
};

inline bool are_installed(std::initializer_list<std::string_view> tools) {
    return std::ranges::all_of(tools, platform::is_installed);
}

// KiB
inline long peak_memory() {
    rusage usage;
    ::getrusage(RUSAGE_SELF, &usage);
    return usage.ru_maxrss;
}

inline double seconds_since(std::chrono::steady_clock::time_point begin) {
    return std::chrono::duration<double>(steady_now() - begin).count();
}

inline double run(const std::string& command) {
    const auto begin = steady_now();
    if (std::system(command.c_str()) != 0) throw std::runtime_error(command);
    return seconds_since(begin);
}

// What work on a game needs, beside what the plain tools take.
struct Measured { double seconds; long mebibytes; };

class Comparison {
public:
    static void head(const char* of) {
        fmt::print("\n{:<28}{:>9}{:>9}{:>8}{:>9}{:>10}\n", of, "ours", "plain", "ratio", "at most", "memory");
    }
    void add_plain(const std::string& command) { plain.push_back(run(command)); }
    // A process of its own shows how much memory it takes. It prints what it measured.
    void add_own(const std::string& command) {
        run(command + " > result");
        Measured measured;
        std::ifstream("result") >> measured.seconds >> measured.mebibytes;
        ours.push_back(measured.seconds);
        memory = std::max(memory, measured.mebibytes);
    }
    void print(const char* name, double most) const {
        fmt::print("{:<28}{:>7.2f} s{:>7.2f} s{:>8.2f}{:>9.2f}{:>7} MB\n", name, median(ours), median(plain),
                   median(ours) / median(plain), most, memory);
    }

private:
    static double median(std::vector<double> numbers) {
        std::ranges::sort(numbers);
        return numbers[numbers.size() / 2];
    }
    std::vector<double> ours, plain;
    long memory = 0;
};
