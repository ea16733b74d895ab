/*
 * Looks for a newer release in the update feeds and downloads its package, trying a second address
 * when the first fails. A package is handed on only after its signature has been verified against
 * the release. The codes on errors matter beyond their text: they decide whether the failure of
 * both addresses is final.
 */
#include "self_update/download.h"
#include "base/digest.h"
#include "base/text.h"
#include "downloads/fetch_offer.h"
#include "json/read.h"
#include "net/endpoints.h"
#include "shell/configuration.h"

namespace self_update {
namespace {

// The codes of refusals. After one in passing, the address may have the right package yet.
constexpr const char *wrongly_signed = "wrongly_signed", *too_large = "too_large", *in_passing = "in_passing";

constexpr const char* exceeds_size = "This tester package exceeds the supported size.";

std::unexpected<Error> failure_of(net::Failure failure) {
    if (failure == net::Failure::too_large) return fail(exceeds_size, too_large);
    return fail("The update download was interrupted. Check again to retry.", in_passing);
}

Result<std::string> download_tester_package(const Download& download, const std::string& address) {
    static const net::Profile profile{.connect = net::Seconds(10), .head = net::Seconds(180),
                                      .read = net::Seconds(180), .largest_answer = largest_package,
                                      .agent = "tolvu-rarozuv-updater"};
    download.progress(0, std::nullopt);
    auto answer = download.client.open(profile, {.address = address});
    if (!answer) return failure_of(answer.error());
    // This refusal has no code, so it neither makes a failure final nor keeps it from being so.
    if (answer->head().status != 200) return fail("The tester package is not available yet. Check again shortly.");
    const auto told = answer->head().header("content-length");
    const auto total = told ? whole_number(*told) : std::nullopt;
    // A length that is absent or unreadable gives no total and passes; only a stated zero is
    // refused.
    if (total == 0) return fail(exceeds_size, in_passing);
    download.progress(0, total);

    std::string package;
    std::vector<std::byte> piece(65'536);
    for (;;) {
        // Asked before each piece, so a stop takes effect after one read at most.
        TRY(download.may_go_on());
        const auto count = answer->read(piece);
        if (!count) return failure_of(count.error());
        if (*count == 0) break;
        package += text_of(std::span(piece).first(*count));
        download.progress(package.size(), total);
    }
    if (package.empty()) return fail("The update download was incomplete. Check again to retry.", in_passing);
    // The signature covers the whole package, so it can be checked only once the last piece is in.
    if (!is_signed(download.client.endpoints(), download.release, package))
        return fail("This update did not pass signature verification. Your app is unchanged; please report this "
                    "release.", wrongly_signed);
    return package;
}

// A wrong signature is told before what the other address says.
Error failure_of_both(Error first, Error second) {
    const auto has = [&](const char* code) { return first.code == code || second.code == code; };
    // A wrong signature from one address and a 404 from the other are final. If the other was
    // merely interrupted, the code stays as it was, since that address may still have the right
    // package.
    const bool is_final = (has(wrongly_signed) || has(too_large)) && !has(in_passing);
    Error& told = first.code == wrongly_signed ? first : second;
    if (is_final) told.code = downloads::not_as_offered;
    return std::move(told);
}

}

Result<std::optional<Release>> find_release(net::Client& client, const files::Path& program) {
    static const net::Profile profile{.whole = net::Seconds(30), .largest_answer = 60'000};
    for (const auto feed : shell::update_feeds) {
        const auto answer = client.send(profile, {.address = client.endpoints().updates + std::string(feed),
                                                  .headers = {{"Accept", "application/json"}}});
        if (!answer || !answer->good()) continue;
        // This means that there is no release, which is a good answer and ends the search; it has
        // to come before the body is read as JSON.
        if (answer->status == 204) return std::nullopt;
        auto manifest = json::read<json::Value>(answer->body);
        auto release = manifest ? read_release(std::move(*manifest)) : std::nullopt;
        // A feed that cannot be understood gives way to the next, but a release without an address
        // ends the search with the error below.
        if (!release) continue;
        if (release->address.empty()) break;
        return is_update_of(program, *release) ? std::move(release) : std::nullopt;
    }
    return fail("Could not check tester releases. Your current app is unchanged. Try again when connected.");
}

Result<std::string> download_with_fallback(const Download& download, const Addresses& addresses) {
    TRY(download.may_go_on());
    auto first = download_tester_package(download, addresses.primary);
    if (first) return first;
    TRY(download.may_go_on());
    auto second = download_tester_package(download, addresses.fallback);
    // Asked once more before either result is used, so a stop during the second download is told
    // as such and even a finished package is dropped.
    TRY(download.may_go_on());
    if (second) return second;
    return std::unexpected(failure_of_both(std::move(first.error()), std::move(second.error())));
}

}
