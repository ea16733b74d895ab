/*
 * Tries one input as each of several record types, then as the arguments of a call. Most inputs
 * fit none of them, which is no fault.
 */
#include "fuzz/targets.h"
#include "support/sample_records.h"

namespace {

// What reads is written as a text that reads as the same.
template <class T> void check(std::string_view input) {
    const auto read = json::read<T>(input);
    if (!read) return;
    const auto text = json::write(*read);
    if (!text) return;
    const auto again = json::read<T>(*text);
    // Comparing texts spares the record types a comparison of their own.
    must(again && json::compact(*again) == *text);
}

}

void fuzz_records(std::string_view input) {
    using namespace samples;
    check<json::Value>(input);
    check<Settings>(input);
    check<Downloads>(input);
    check<Registry>(input);
    check<StoredJournal>(input);
    check<Change>(input);
    check<LibraryTarget>(input);
    check<Covers>(input);

    std::string id;
    std::optional<std::vector<RecoveryPick>> picks;
    // Each argument pairs a type with an untyped pointer, so the two must name the same variable.
    const json::Argument arguments[] = {{"id", &json::type<decltype(id)>, &id}, {"picks", &json::type<decltype(picks)>, &picks}};
    (void)json::read_arguments(input, arguments);
}
