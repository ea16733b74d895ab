#pragma once
#include <filesystem>
#include <vector>

// A game that shows how well it is filmed.

// Plays it until it is ended: each second, half of its window lights up and a tone sounds at that moment, for a tenth
// of a second. The other half changes its grey all the time. Once that runs evenly, the file has the window's number.
void play_flashes(const std::filesystem::path& window);

struct Film {
    std::vector<double> delays;                               // of the tone behind each flash, in ms
    double longest_stillness = 0;                             // of the grey, in ms; 50 when nothing is missing
};
Film look_at(const std::filesystem::path& film);
