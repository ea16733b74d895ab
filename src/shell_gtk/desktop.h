#pragma once
#include "shell/shell.h"
#include <gtk/gtk.h>

// What the launcher asks of the desktop beside windows.
namespace shell {

std::vector<Monitor> list_monitors();
double page_zoom();                                           // the desktop's pixels in one of a page
GdkSeat* find_seat();                                         // the keyboard and the pointer
GdkDevice* find_pointer();
std::optional<std::pair<int, int>> find_cursor();             // where the pointer is

// Asks the player for a file. `picked` is called once, or dropped when the window goes first.
void open_file_dialog(const FileDialog& dialog, GtkWindow* parent, std::function<void(std::optional<std::filesystem::path>)> picked);

// Hands a link, a file or a folder to the program that the player has for it.
bool open_outside(const std::string& link_or_path);

}
