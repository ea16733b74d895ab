// How quick the parts are that a player would notice. Each file has one function, called here.
#include <cstdio>
#include <exception>
#include <string_view>

void achievement_benchmarks();
void chart_benchmarks();
int check_packs_once(const char* folder);
void desktop_api_benchmarks();
void document_benchmarks();
void install_benchmarks();
int install_once(const char* digest, const char* package);
void json_benchmarks();
void launch_benchmarks();
void media_benchmarks();
void openmw_benchmarks();
void overlay_benchmarks();
int prepare_mod_once(const char* archive);
void preferences_benchmarks();
void preview_benchmarks();
int preview_once(const char* action, const char* target);
void publishing_benchmarks();
void request_benchmarks();
void storage_benchmarks();
int store_once(const char* action);
void web_gaming_benchmarks();
void workshop_benchmarks();

// The count includes the program's own name, so `openmw mod.zip` makes 3. A known word with the
// right count runs one job and returns its result as the exit status; anything else, such as
// `install` with a single argument, runs the whole suite. Comparing with a string_view compares
// the text, where two char pointers would compare addresses.
int main(int count, char** words) try {
    if (count == 4 && words[1] == std::string_view("install")) return install_once(words[2], words[3]);
    if (count == 3 && words[1] == std::string_view("openmw")) return prepare_mod_once(words[2]);
    if (count == 4 && words[1] == std::string_view("preview")) return preview_once(words[2], words[3]);
    if (count == 3 && words[1] == std::string_view("storage")) return store_once(words[2]);
    if (count == 3 && words[1] == std::string_view("workshop")) return check_packs_once(words[2]);
    std::setvbuf(stdout, nullptr, _IOLBF, BUFSIZ);            // each line is seen when it is known
    achievement_benchmarks();
    chart_benchmarks();
    desktop_api_benchmarks();
    document_benchmarks();
    json_benchmarks();
    launch_benchmarks();
    media_benchmarks();
    overlay_benchmarks();
    // Points TMPDIR at memory for the rest of the process unless it is set already, so
    // media_benchmarks, which compares itself with the disk, has to come before it.
    preferences_benchmarks();
    publishing_benchmarks();
    request_benchmarks();
    web_gaming_benchmarks();
    workshop_benchmarks();
    openmw_benchmarks();
    install_benchmarks();
    preview_benchmarks();
    storage_benchmarks();
} catch (const std::exception& failure) {
    // A std::exception from a benchmark lands here and ends the run, so the benchmarks after it
    // are not called.
    std::fprintf(stderr, "%s\n", failure.what());
    return 1;
}
