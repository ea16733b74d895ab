#pragma once
#include "json/read.h"
#include <filesystem>
#include <string_view>

// The reference data that travels inside the program: the files of data/, to which most builds add our samples.
// Each is read once, when it is first needed, and then shared by all threads without a lock.
namespace catalogue {

// The text of "catalogue.json" and its like. Ends the process when there is no such document.
std::string_view document(std::string_view name);
// For tests: the documents of a folder take the place of the program's own. To be called before anything reads them.
void take_documents_from(const std::filesystem::path& folder);
template <class T> Result<T> try_document(std::string_view name) {
    return json::read<T>(document(name), json::Padding::there);
}

[[noreturn]] void refuse_build(std::string_view sentence, std::string_view problem);

// A document that must read: anything else is a defect of the build, and ends the process with the sentence.
template <class T> T read_document(std::string_view name, std::string_view sentence) {
    auto read = try_document<T>(name);
    if (!read) refuse_build(sentence, read.error().text);
    return std::move(*read);
}

}
