/*
 * Starts the program with the GTK shell, passing on the arguments without the program name.
 */
#include "app/run.h"
#include "shell_gtk/gtk_shell.h"

int main(int count, char** arguments) { return app::run({arguments + 1, arguments + count}, shell::make_gtk_shell); }
