#include "web_gaming/addresses.h"
#include "base/public_address.h"
#include "base/text.h"
#include "web_gaming/records.h"

namespace web_gaming {

Result<Address> check_web_address(std::string_view given) {
    std::string text(trim(given));
    if (text.empty()) return fail("Enter an https:// web game or cloud gaming address.");
    if (text.size() > 1024 || !text_within(text, 1, 1024)) return fail("That web address is invalid or too long.");
    if (!text.contains("://") && text.contains('.') && !text.starts_with('/')) text.insert(0, "https://");
    const auto address = Address::parse(text);
    if (!address) return fail("Enter a valid https:// web address.");
    if (address->scheme != "https") return fail("Only encrypted https:// web games and portals can open in Tolvu.");
    if (!address->user.empty() || !address->password.empty())
        return fail("Web addresses cannot include embedded credentials.");
    if (address->host.empty()) return fail("Enter a web address with a valid domain.");
    if (!is_public_host(address->host))
        return fail("Local, private-network, and internal addresses are blocked in the gaming browser.");
    return *address;
}

Result<std::string> check_web_game_category(std::string_view text) {
    std::string category = TRY(check_text(text, 40));
    if (category.empty()) return std::string(categories[0]);
    if (!is_one_of(category, categories)) return fail("Choose a valid web game category.");
    return category;
}

}
