#pragma once
#include "support/folder.h"
#include <map>
#include <sstream>
#include <unistd.h>
#include <vector>
#include <webkit2/webkit2.h>

// What a launcher with real windows takes while nothing is asked of it.

// Of this process and all that it started, in seconds of one core.
inline double processor_time() {
    std::map<int, std::pair<int, double>> processes;          // by id: the parent's, and its time
    for (auto& entry : std::filesystem::directory_iterator("/proc")) {
        const int id = std::atoi(entry.path().filename().c_str());
        std::error_code ignored;
        if (!id || !std::filesystem::exists(entry.path() / "stat", ignored)) continue;
        const std::string stat = text_in(entry.path() / "stat");
        std::istringstream rest(stat.substr(std::min(stat.size(), stat.rfind(')') + 1)));
        std::vector<std::string> fields{std::istream_iterator<std::string>(rest), {}};
        if (fields.size() > 12) processes[id] = {std::stoi(fields[1]), (std::stod(fields[11]) + std::stod(fields[12])) / double(sysconf(_SC_CLK_TCK))};
    }
    double sum = 0;
    for (auto& [id, process] : processes)
        for (int at = id; at; at = processes.contains(at) ? processes[at].first : 0)
            if (at == getpid()) { sum += process.second; break; }
    return sum;
}

// Lets the windows work.
inline void wait(int seconds) {
    bool is_over = false;
    const guint alarm = g_timeout_add_seconds(guint(seconds), [](gpointer over) -> gboolean { return *static_cast<bool*>(over) = true; }, &is_over);
    while (!is_over) g_main_context_iteration(nullptr, TRUE);
    g_source_remove(alarm);
}

inline double per_cent_of_a_core(int seconds) {
    const double before = processor_time();
    wait(seconds);
    return (processor_time() - before) / seconds * 100;
}
