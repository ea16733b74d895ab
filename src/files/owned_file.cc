#include "files/owned_file.h"
#include "json/table.h"

constinit const json::Record files::OwnedFile::table = {"OwnedFile", json::lenient, {
    json::required("path", &OwnedFile::path),
    json::required("sha256", &OwnedFile::sha256),
    json::required("bytes", &OwnedFile::bytes)}};
