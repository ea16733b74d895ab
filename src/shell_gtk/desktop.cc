/*
 * Answers questions about screens, pointer, files and links by way of GTK and the session's
 * programs. Positions and sizes leave here multiplied by the monitor's scale factor. The file
 * dialog does not block: open_file_dialog shows the box and returns, its response may lead to a
 * second box about a taken name, and only then is the caller told. A Question carries the state
 * between these callbacks and belongs to the first box's signal connection. The folder chosen last
 * is remembered by the dialog's title while the process runs.
 */
#include "shell_gtk/desktop.h"
#include "base/text.h"
#include "shell_gtk/ref.h"
#include <poll.h>
#include <sys/wait.h>
#include <unistd.h>
extern "C" {                                                  // which the header forgets
#include <sys/pidfd.h>
}

namespace shell {

// The web view draws a whole page larger where the player has larger text, or a sharp screen that GTK does not know of.
double page_zoom() {
    constexpr double usual = 96;
    // GDK gives -1 when no resolution is set, and the zoom is 1 then. 120 dots per inch give 120 /
    // 96 = 1.25.
    const double dots_per_inch = gdk_screen_get_resolution(gdk_screen_get_default());
    return dots_per_inch > 0 ? dots_per_inch / usual : 1;
}

std::vector<Monitor> list_monitors() {
    GdkDisplay* display = gdk_display_get_default();
    std::vector<Monitor> monitors;
    for (int number = 0; number < gdk_display_get_n_monitors(display); ++number) {
        GdkMonitor* monitor = gdk_display_get_monitor(display, number);
        int scale = gdk_monitor_get_scale_factor(monitor);
        // At scale 2 a monitor that GDK puts at x 1920 with a width of 1280 becomes x 3840, width
        // 2560.
        auto physical = [&](const GdkRectangle& r) { return Rectangle{r.x * scale, r.y * scale, r.width * scale, r.height * scale}; };
        GdkRectangle area, work;
        gdk_monitor_get_geometry(monitor, &area);
        gdk_monitor_get_workarea(monitor, &work);
        monitors.push_back({physical(area), physical(work), scale * page_zoom(), gdk_monitor_is_primary(monitor) != 0});
    }
    return monitors;
}

GdkSeat* find_seat() { return gdk_display_get_default_seat(gdk_display_get_default()); }
GdkDevice* find_pointer() { return gdk_seat_get_pointer(find_seat()); }

std::optional<std::pair<int, int>> find_cursor() {
    int x, y;
    gdk_device_get_position(find_pointer(), nullptr, &x, &y);
    GdkMonitor* monitor = gdk_display_get_monitor_at_point(gdk_display_get_default(), x, y);
    // The same conversion as in list_monitors, so that the two can be compared. GDK gives the
    // nearest monitor for a point that lies on none.
    int scale = gdk_monitor_get_scale_factor(monitor);
    return std::pair(x * scale, y * scale);
}

namespace {

struct Question {
    std::function<void(std::optional<std::filesystem::path>)> picked;
    std::string title;
    bool is_saved, may_replace;
    std::string ending;                                       // of the name of what is saved
    // Kept here because the question about a taken name is answered after `answered` has returned.
    std::optional<std::filesystem::path> chosen = {};
};

// Where the player chose something last, by the title of the question.
std::map<std::string, std::filesystem::path> last_folders;

// The dialog's own folder wins, then the last one under this title if it is still a directory,
// then the home folder. With the error code a folder that cannot be looked at counts as gone
// instead of throwing.
std::filesystem::path first_folder(const FileDialog& dialog) {
    if (dialog.folder) return *dialog.folder;
    const auto last = last_folders.find(dialog.title);
    std::error_code unknown;
    const bool is_there = last != last_folders.end() && std::filesystem::is_directory(last->second, unknown);
    return is_there ? last->second : g_get_home_dir();
}

// The box must go last, since destroying it can free the question that the lines before read. A
// chosen /games/a.zip remembers /games; a chosen folder /games/mods remembers /games too, its
// parent.
void finish(GtkWidget* box, const Question& question) {
    if (question.chosen) last_folders[question.title] = question.chosen->parent_path();
    question.picked(question.chosen);
    gtk_widget_destroy(box);
}

// The box has such a question too, but looks for another file than it gives when it completes the name meanwhile.
void ask_about_taken_name(GtkWidget* box, Question* question) {
    GtkWidget* asking = gtk_message_dialog_new(
        GTK_WINDOW(box), GtkDialogFlags(GTK_DIALOG_MODAL | GTK_DIALOG_DESTROY_WITH_PARENT), GTK_MESSAGE_QUESTION,
        GTK_BUTTONS_NONE, "A file named “%s” already exists. %s", question->chosen->filename().c_str(),
        question->may_replace ? "Do you want to replace it?" : "Choose another name.");
    if (question->may_replace)
        gtk_dialog_add_buttons(GTK_DIALOG(asking), "_Cancel", GTK_RESPONSE_CANCEL, "_Replace", GTK_RESPONSE_ACCEPT, nullptr);
    else gtk_dialog_add_button(GTK_DIALOG(asking), "_OK", GTK_RESPONSE_CANCEL);
    // The box is looked up before `asking` is destroyed, which forgets its parent. Any response
    // but "_Replace" leaves the box open for another name, and its next response overwrites
    // `chosen`.
    auto answered = +[](GtkWidget* asking, int response, Question* question) {
        GtkWidget* box = GTK_WIDGET(gtk_window_get_transient_for(GTK_WINDOW(asking)));
        gtk_widget_destroy(asking);
        if (response == GTK_RESPONSE_ACCEPT) finish(box, *question);
    };
    // Connected without a destroy notice: the question still belongs to the box, and this dialog
    // goes when the box does.
    g_signal_connect(asking, "response", G_CALLBACK(answered), question);
    gtk_widget_show(asking);
}

void answered(GtkWidget* box, int response, Question* question) {
    g_autofree char* path = response == GTK_RESPONSE_ACCEPT ? gtk_file_chooser_get_filename(GTK_FILE_CHOOSER(box)) : nullptr;
    auto& chosen = question->chosen;
    chosen = path ? std::optional<std::filesystem::path>(path) : std::nullopt;
    // With the ending ".zip", "Pack.ZIP" stays and "pack.v2" becomes "pack.v2.zip". Only the path
    // is lowered, so the ending has to be in lower case already.
    if (chosen && !ascii_lower(chosen->native()).ends_with(question->ending)) *chosen += question->ending;
    std::error_code unknown;
    // Looked up after the ending is added, as the completed name may belong to another file than
    // the one typed.
    if (chosen && question->is_saved && std::filesystem::exists(*chosen, unknown)) ask_about_taken_name(box, question);
    else finish(box, *question);
}

}

void open_file_dialog(const FileDialog& dialog, GtkWindow* parent, std::function<void(std::optional<std::filesystem::path>)> picked) {
    // In the order of FileDialog::Kind, whose value is the index.
    static constexpr struct { GtkFileChooserAction action; const char* accept; } kinds[] = {
        {GTK_FILE_CHOOSER_ACTION_OPEN, "_Open"}, {GTK_FILE_CHOOSER_ACTION_SELECT_FOLDER, "_Select"}, {GTK_FILE_CHOOSER_ACTION_SAVE, "_Save"}};
    auto [action, accept] = kinds[static_cast<int>(dialog.kind)];
    GtkWidget* box = gtk_file_chooser_dialog_new(dialog.title.c_str(), parent, action, "_Cancel", GTK_RESPONSE_CANCEL, accept, GTK_RESPONSE_ACCEPT, nullptr);
    auto* chooser = GTK_FILE_CHOOSER(box);
    gtk_window_set_modal(GTK_WINDOW(box), TRUE);
    // A box that goes with its parent gives no choice: `picked` is then destroyed uncalled, which
    // is what wakes GtkShell::ask_for_path.
    gtk_window_set_destroy_with_parent(GTK_WINDOW(box), TRUE);
    gtk_dialog_set_default_response(GTK_DIALOG(box), GTK_RESPONSE_ACCEPT);
    gtk_file_chooser_set_current_folder(chooser, first_folder(dialog).c_str());
    // GTK takes a suggested name only in a box that saves.
    if (!dialog.file_name.empty()) gtk_file_chooser_set_current_name(chooser, dialog.file_name.c_str());
    for (auto& [name, extensions] : dialog.filters) {
        GtkFileFilter* filter = gtk_file_filter_new();
        gtk_file_filter_set_name(filter, name.c_str());
        // Only the last extension counts: "a.tar.GZ" has the ending ".GZ", which "gz" matches and
        // "tar.gz" does not.
        auto matches = +[](const GtkFileFilterInfo* file, gpointer extensions) -> gboolean {
            auto ending = std::filesystem::path(file->display_name).extension().string();
            for (auto& extension : *static_cast<std::vector<std::string>*>(extensions))
                if (extension == "*" || same_ignoring_ascii_case(ending, "." + extension)) return TRUE;
            return FALSE;
        };
        // The filter outlives `dialog`, so it gets its own copy of the list, deleted together with
        // it.
        gtk_file_filter_add_custom(filter, GTK_FILE_FILTER_DISPLAY_NAME, matches, new std::vector(extensions),
                                   [](gpointer extensions) { delete static_cast<std::vector<std::string>*>(extensions); });
        gtk_file_chooser_add_filter(chooser, filter);
    }
    const bool is_saved = dialog.kind == FileDialog::Kind::save_file;
    // The first extension of the first filter completes a saved name, so that filter needs at
    // least one.
    auto* question = new Question{std::move(picked), dialog.title, is_saved, dialog.may_replace,
                                  is_saved && !dialog.filters.empty() ? "." + dialog.filters[0].extensions[0] : ""};
    // Runs when the connection goes with the box, whether or not there was a response.
    auto gone = +[](gpointer question, GClosure*) { delete static_cast<Question*>(question); };
    g_signal_connect_data(box, "response", G_CALLBACK(answered), question, gone, GConnectFlags());
    gtk_widget_show(box);
}

bool open_outside(const std::string& link_or_path) {
    char command[] = "xdg-open";
    char* arguments[] = {command, const_cast<char*>(link_or_path.c_str()), nullptr};
    // Without DO_NOT_REAP_CHILD GLib would collect the child itself, and its exit status would be
    // lost to us.
    auto flags = GSpawnFlags(G_SPAWN_SEARCH_PATH | G_SPAWN_DO_NOT_REAP_CHILD | G_SPAWN_STDOUT_TO_DEV_NULL | G_SPAWN_STDERR_TO_DEV_NULL);
    GPid child;
    // The child gets a session of its own, so that Ctrl+C in the launcher's terminal does not
    // reach it.
    if (!g_spawn_async(nullptr, arguments, nullptr, flags, [](gpointer) { setsid(); }, nullptr, &child, nullptr)) return false;

    // It ends soon when it handed the address over or found nobody for it, or stays as long as the browser that it became.
    constexpr int patience = 500;
    // Stays 0 while the child runs on, which thus counts as success. An exit code of 3 would make
    // it 768.
    int status = 0;
    pollfd end = {pidfd_open(child, 0), POLLIN, 0};
    // The descriptor becomes readable when the child ends, so waitpid is reached only when it need
    // not block. The caller waits half a second at most.
    bool has_ended = poll(&end, 1, patience) == 1 && waitpid(child, &status, 0) == child;
    close(end.fd);
    // A child that still runs is collected by the main loop later, or it would stay behind as a
    // zombie.
    if (!has_ended) g_child_watch_add(child, [](GPid, int, gpointer) {}, nullptr);
    return status == 0;
}

}
