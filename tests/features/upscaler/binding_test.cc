/*
 * Checks that the Streamline library is tried only while its digest matches the receipt.
 */
#include "base/digest.h"
#include "support/folder.h"
#include "upscaler/binding.h"
#include <doctest/doctest.h>
#include <fmt/format.h>

TEST_CASE("the Streamline runtime is loaded only from files that are as they were installed") {
    const TemporaryFolder sdk;
    const auto refusal = [&] { return upscaler::bind_streamline(sdk.path).error().text; };
    CHECK(refusal() == "Streamline SDK receipt is missing or failed SHA-256 verification.");
    const std::string library = "MZ, a library for Windows";
    write_text(sdk / "sl.interposer.dll", library);
    write_text(sdk / "streamline-receipt.json", fmt::format(
        R"({{"version":"2.14.16","archiveSha256":"","files":{{"sl.interposer.dll":"{}"}}}})", sha256_hex(library)));
    // The digest fits, so loading is attempted and fails because the text is no library. The rest
    // of the message comes from the system and is not compared.
    CHECK(refusal().starts_with("Could not load verified sl.interposer.dll: "));
    write_text(sdk / "sl.interposer.dll", library + ", changed");
    CHECK(refusal() == "Streamline SDK receipt is missing or failed SHA-256 verification.");
}
