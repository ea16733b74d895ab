/*
 * Answers requests for public media with a refusal. State opens nothing and hands out no Service,
 * so a caller that begins with State::service stops at its error. The methods of Service give the
 * same message where they can return one; the others do nothing or answer false.
 */
#include "media/service.h"

namespace media {
namespace {

constexpr const char* unavailable = "Public media is unavailable.";

}

// A unique_ptr can destroy only a complete type. These two must therefore be defined ahead of the
// constructors and destructors below, which for the same reason stand here and not in the header.
struct State::Opened {};
struct Service::Parts {};

State::State(Store&, net::Client&) {}
State::~State() = default;
Result<Service*> State::service() { return fail(unavailable); }

Service::Service(std::unique_ptr<Parts> parts) : parts(std::move(parts)) {}
Service::~Service() = default;

Result<json::Value> Service::load_gallery_page(const std::string&, const std::optional<std::string>&) {
    return fail(unavailable);
}
Result<Asset> Service::find_reviewed_asset(std::string_view) { return fail(unavailable); }
Fetched<Mode> Service::confirm_media_transport(const Asset&) { return rejected(unavailable); }
Fetched<std::string> Service::media_section(const Asset&, std::uint64_t, bool, std::stop_token) {
    return rejected(unavailable);
}
void Service::record_transport(const std::string&, Mode, std::optional<std::string>) {}
void Service::withdraw_media(const std::string&) {}
bool Service::complete_copy_verified(const Asset&) { return false; }
Result<json::Value> Service::save_media_copy(const std::string&, const Progress&, std::stop_token) {
    return fail(unavailable);
}
Result<json::Value> Service::media_copy_status(const std::string&) { return fail(unavailable); }
Result<> Service::cancel_media_download(const std::string&) { return fail(unavailable); }
Result<> Service::remove_media_copy(const std::string&) { return fail(unavailable); }
Result<> Service::release_media_copy(const std::string&) { return fail(unavailable); }
Result<> Service::clear_media_cache() { return fail(unavailable); }
Result<json::Value> Service::media_cache_summary() { return fail(unavailable); }

}
