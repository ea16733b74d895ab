/*
 * Takes an address apart, resolves it against a base if there is one, and writes it back as text.
 * Parsing cleans the text, cuts off the fragment and then the query, reads the scheme, and lets
 * the number of slashes behind it decide how the rest is read: with a host, as a continuation of
 * the base, or as a bare path. The scheme must be set before hosts and paths are read, for web
 * schemes have rules of their own. Addresses and forms share one chain of tables for
 * percent-encoding.
 */
#include "base/address.h"
#include "base/text.h"
#include <algorithm>
#include <array>
#include <fmt/format.h>
#include <memory>
#include <unicode/idna.h>

// The steps and their names follow the URL standard.
namespace {

// Which bytes are written as %XX: control characters and all beyond ASCII always are.
struct Escaped {
    // One flag per byte value. The constructor adds its own characters to those of `more`, so a
    // table includes the one it points to.
    std::array<bool, 256> bytes{};
    constexpr Escaped(std::string_view others, const Escaped* more = nullptr) {
        for (int i = 0; i < 256; ++i) bytes[i] = i < 0x20 || i > 0x7e || (more && more->bytes[i]);
        for (unsigned char c : others) bytes[c] = true;
    }
};
constexpr Escaped in_opaque_text("");
constexpr Escaped in_fragment(" \"<>`");
constexpr Escaped in_query(" \"#<>");
constexpr Escaped in_web_query("'", &in_query);
constexpr Escaped in_path("?^`{}", &in_query);
constexpr Escaped in_user("/:;=@[\\]|", &in_path);
// The first table with %. Those above leave it alone, so that a %20 already in an address does not
// become %2520; a component is raw text, where % must be escaped.
constexpr Escaped in_component("$&+,%", &in_user);
constexpr Escaped in_form("!'()~", &in_component);

void escape(std::string& into, std::string_view text, const Escaped& escaped) {
    for (unsigned char c : text)
        if (escaped.bytes[c]) fmt::format_to(std::back_inserter(into), "%{:02X}", c);
        else into += char(c);
}

std::string escape(std::string_view text, const Escaped& escaped) {
    std::string result;
    escape(result, text, escaped);
    return result;
}

// The schemes of the web, with their ports; "file" has none.
struct WebScheme { std::string_view name; std::uint16_t port; };
constexpr WebScheme web_schemes[] = {{"https", 443}, {"http", 80}, {"wss", 443}, {"ws", 80}, {"ftp", 21}, {"file", 0}};

// Null for other schemes. The comparison is exact, so the name must be in lower case already, as
// parse makes it.
const WebScheme* web_scheme(std::string_view name) {
    auto found = std::ranges::find(web_schemes, name, &WebScheme::name);
    return found == std::end(web_schemes) ? nullptr : found;
}

// Cuts off and answers what stands before the first of these characters.
std::string_view take_until(std::string_view& text, std::string_view ends) {
    auto taken = text.substr(0, text.find_first_of(ends));
    text.remove_prefix(taken.size());
    return taken;
}

// ---- hosts

std::optional<std::uint64_t> ipv4_number(std::string_view text) {
    // 0x means hexadecimal and another leading zero octal: "0x10" is 16, "010" is 8, and "09" is
    // no number. A bare "0x" counts as 0.
    unsigned base = 10;
    if (text.size() >= 2 && text[0] == '0') {
        base = text[1] == 'x' || text[1] == 'X' ? 16 : 8;
        text.remove_prefix(base == 16 ? 2 : 1);
    }
    std::uint64_t value = 0;
    for (char c : text) {
        int digit = hexadecimal_value(c);
        if (digit < 0 || unsigned(digit) >= base) return std::nullopt;
        // Held at 2^32, so that a long row of digits cannot overflow and is still too large for
        // the limits in ipv4.
        value = std::min<std::uint64_t>(value * base + unsigned(digit), UINT32_MAX + 1ull);
    }
    return value;
}

// A host is an IPv4 address, or nothing, when its last label is a number.
bool ends_in_number(std::string_view host) {
    if (host.ends_with('.')) host.remove_suffix(1);
    auto last = host.substr(host.rfind('.') + 1);
    if (last.empty()) return false;
    // Digits alone suffice, even "09", which ipv4 then refuses. Looking for a lower-case "0x" is
    // enough because domain_to_ascii has run before.
    return std::ranges::all_of(last, is_digit) || (last.starts_with("0x") && ipv4_number(last));
}

// Reads up to four numbers, of which the last fills all the bytes that are left: "127.1" has 127
// in the top byte and 1 in the lower three, which makes 127.0.0.1. "2130706433" alone gives the
// same.
std::optional<std::string> ipv4(std::string_view host) {
    if (host.ends_with('.')) host.remove_suffix(1);
    auto parts = split(host, '.');
    if (parts.size() > 4) return std::nullopt;
    std::uint64_t address = 0;
    for (std::size_t i = 0; i < parts.size(); ++i) {
        auto number = parts[i].empty() ? std::nullopt : ipv4_number(parts[i]);
        bool last = i + 1 == parts.size();
        if (!number || *number >= (last ? 1ull << 8 * (4 - i) : 256)) return std::nullopt;
        address += last ? *number : *number << 8 * (3 - i);
    }
    return fmt::format("{}.{}.{}.{}", address >> 24, address >> 16 & 255, address >> 8 & 255, address & 255);
}

using Ipv6 = std::array<std::uint16_t, 8>;

// The dotted end of an IPv6 address: four plain decimal numbers, as two pieces.
bool read_dotted_end(std::string_view text, std::uint16_t* into) {
    auto parts = split(text, '.');
    if (parts.size() != 4) return false;
    for (std::size_t i = 0; i < 4; ++i) {
        auto part = parts[i];
        // A leading zero is refused because ipv4_number would read it as octal. What passes has
        // only decimal digits, so the number below is there without a check.
        if (part.empty() || part.size() > 3 || (part.size() > 1 && part[0] == '0') || !std::ranges::all_of(part, is_digit))
            return false;
        auto value = *ipv4_number(part);
        if (value > 255) return false;
        into[i / 2] = std::uint16_t(into[i / 2] << 8 | value);
    }
    return true;
}

std::optional<Ipv6> read_ipv6(std::string_view text) {
    Ipv6 pieces{};
    std::size_t count = 0;
    std::optional<std::size_t> gap;                           // where "::" stood
    if (text.starts_with(':') && !text.starts_with("::")) return std::nullopt;
    // A piece takes the colon behind it along, so a colon in front means the gap. Dropping one of
    // a leading "::" makes the loop see it the same way.
    if (text.starts_with("::")) text.remove_prefix(1);
    while (!text.empty()) {
        if (count == 8) return std::nullopt;
        if (text[0] == ':') {
            if (gap) return std::nullopt;
            gap = count;
            text.remove_prefix(1);
            continue;
        }
        auto piece = text.substr(0, text.find(':'));
        if (piece.contains('.')) {
            if (count > 6 || piece.size() != text.size() || !read_dotted_end(piece, &pieces[count])) return std::nullopt;
            count += 2;
            break;
        }
        if (piece.size() > 4) return std::nullopt;
        for (char c : piece) {
            if (hexadecimal_value(c) < 0) return std::nullopt;
            pieces[count] = std::uint16_t(pieces[count] << 4 | hexadecimal_value(c));
        }
        ++count;
        text.remove_prefix(piece.size());
        if (text.empty()) break;
        text.remove_prefix(1);
        if (text.empty()) return std::nullopt;                // a single colon at the end
    }
    // The pieces behind the gap were stored right after those before it; the rotation moves them
    // to the end. "1::2" is stored as 1, 2 and six zeros, with gap 1 and count 2, and becomes 1,
    // six zeros, 2. Without a gap there must be eight.
    if (gap) std::rotate(pieces.begin() + *gap, pieces.begin() + count, pieces.end());
    else if (count != 8) return std::nullopt;
    return pieces;
}

std::string ipv6_text(const Ipv6& pieces) {
    std::size_t gap = 8, longest = 1;                         // the first longest run of two zeros or more is left out
    for (std::size_t i = 0; i < 8; ++i) {
        std::size_t end = i;
        while (end < 8 && pieces[end] == 0) ++end;
        if (end - i > longest) gap = i, longest = end - i;
    }
    std::string text = "[";
    for (std::size_t i = 0; i < 8;) {
        if (i == gap) {
            text += i == 0 ? "::" : ":";
            i += longest;
            continue;
        }
        text += fmt::format("{:x}", pieces[i]);
        if (++i < 8) text += ':';
    }
    return text + "]";
}

// The name in ASCII and lower case.
std::optional<std::string> domain_to_ascii(const std::string& name) {
    auto lower = ascii_lower(name);
    bool plain = std::ranges::all_of(name, [](unsigned char c) { return c < 0x80; });
    // ASCII names need no ICU, except those with "xn--", whose encoded part must be checked.
    if (plain && !lower.contains("xn--")) return lower;
    UErrorCode error = U_ZERO_ERROR;
    // Created once and kept. If that fails, `error` tells it only in the first call, so later ones
    // depend on the null check below.
    static const std::unique_ptr<icu::IDNA> rules(icu::IDNA::createUTS46Instance(
        UIDNA_CHECK_BIDI | UIDNA_CHECK_CONTEXTJ | UIDNA_NONTRANSITIONAL_TO_ASCII | UIDNA_NONTRANSITIONAL_TO_UNICODE, error));
    // Names with these errors are accepted all the same; other errors refuse the name.
    constexpr std::uint32_t harmless = UIDNA_ERROR_EMPTY_LABEL | UIDNA_ERROR_LABEL_TOO_LONG |
        UIDNA_ERROR_DOMAIN_NAME_TOO_LONG | UIDNA_ERROR_LEADING_HYPHEN | UIDNA_ERROR_TRAILING_HYPHEN | UIDNA_ERROR_HYPHEN_3_4;
    std::string ascii;
    icu::StringByteSink<std::string> sink(&ascii);
    icu::IDNAInfo info;
    if (!rules) return std::nullopt;
    rules->nameToASCII_UTF8(name, sink, info, error);
    if (U_FAILURE(error) || (info.getErrors() & ~harmless)) return std::nullopt;
    return ascii;
}

constexpr std::string_view forbidden_in_host = " #/:<>?@[\\]^|";

// Sets the host by one of three rules: brackets hold IPv6, a scheme outside the web keeps its host
// as escaped text, and a web host is decoded, turned into ASCII and tested for IPv4. After false
// the address must be dropped, for its host may be set already.
bool read_host(Address& address, std::string_view text) {
    if (text.starts_with('[')) {
        auto pieces = text.ends_with(']') ? read_ipv6(text.substr(1, text.size() - 2)) : std::nullopt;
        if (pieces) address.host_kind = Address::Host::ipv6, address.host = ipv6_text(*pieces);
        return pieces.has_value();
    }
    if (!web_scheme(address.scheme)) {
        address.host_kind = Address::Host::opaque;
        address.host = escape(text, in_opaque_text);
        return text.find_first_of(forbidden_in_host) == text.npos && !text.contains('\0');
    }
    auto domain = domain_to_ascii(valid_utf8(percent_decode(text)));
    auto is_forbidden = [](unsigned char c) { return c <= 0x20 || c == '%' || c == 0x7f || forbidden_in_host.contains(char(c)); };
    // Tested after the decoding, since "a%2Fb" shows its slash only then.
    if (!domain || domain->empty() || std::ranges::any_of(*domain, is_forbidden)) return false;
    address.host_kind = Address::Host::domain;
    address.host = std::move(*domain);
    if (!ends_in_number(address.host)) return true;
    auto number = ipv4(address.host);
    if (number) address.host_kind = Address::Host::ipv4, address.host = std::move(*number);
    return number.has_value();
}

// user:password@host:port
bool read_authority(Address& address, std::string_view text) {
    // The last @ ends the user's part, and earlier ones become %40: in "a@b:c@host" the user is
    // "a%40b" and the password "c".
    if (auto at = text.rfind('@'); at != text.npos) {
        auto user = text.substr(0, at);
        auto colon = std::min(user.find(':'), user.size());
        address.user = escape(user.substr(0, colon), in_user);
        address.password = escape(user.substr(std::min(colon + 1, user.size())), in_user);
        text.remove_prefix(at + 1);
        if (text.empty()) return false;
    }
    auto bracket = text.find(']');
    // The colons within an IPv6 host are no port sign, so the search begins at its closing
    // bracket.
    auto colon = text.find(':', text.starts_with('[') && bracket != text.npos ? bracket : 0);
    auto scheme = web_scheme(address.scheme);
    auto host = text.substr(0, colon);
    if (host.empty() && (scheme || colon != text.npos)) return false;
    if (!read_host(address, host)) return false;
    if (colon == text.npos) return true;
    std::uint32_t port = 0;
    auto digits = text.substr(colon + 1);
    for (char c : digits) {
        if (!is_digit(c) || (port = port * 10 + std::uint32_t(c - '0')) > 0xffff) return false;
    }
    // A colon without digits counts as no port, and so does the scheme's own, such as 443 for
    // https.
    if (!digits.empty() && !(scheme && scheme->port == port)) address.port = std::uint16_t(port);
    return true;
}

// ---- paths

bool is_drive(std::string_view text) { return text.size() == 2 && is_letter(text[0]) && (text[1] == ':' || text[1] == '|'); }

bool starts_with_drive(std::string_view text) {
    return is_drive(text.substr(0, 2)) && (text.size() == 2 || text[2] == '/' || text[2] == '\\');
}

// Drops the last segment; the drive of a file address stays.
void shorten(Address& address) {
    auto& path = address.path;
    // "/C:" is kept, so that no row of ".." climbs above the drive.
    const bool only_drive = address.scheme == "file" && path.size() == 3 && is_letter(path[1]) && path[2] == ':';
    if (!only_drive && !address.path.empty()) address.path.resize(address.path.rfind('/'));
}

// The dots that a segment consists of, each written "." or "%2e"; 0 when it holds anything else.
int only_dots(std::string_view segment) {
    int dots = 0;
    for (; !segment.empty(); ++dots) {
        bool escaped = same_ignoring_ascii_case(segment.substr(0, 3), "%2e");
        if (!escaped && segment[0] != '.') return 0;
        segment.remove_prefix(escaped ? 3 : 1);
    }
    return dots;
}

// Adds segments to the path.
void add_path(Address& address, std::string_view text) {
    std::string_view slashes = web_scheme(address.scheme) ? "/\\" : "/";
    for (bool last = false; !last;) {
        auto segment = take_until(text, slashes);
        last = text.empty();
        if (!last) text.remove_prefix(1);
        int dots = only_dots(segment);
        if (dots == 2) shorten(address);
        if (dots == 1 || dots == 2) {
            // A dot segment at the end stands for a folder: "a/b/.." gives "/a/", not "/a".
            if (last) address.path += '/';
            continue;
        }
        // Only the first segment can be a drive. in_path does not escape "|", so the last
        // character is the one to replace: "C|" gives "/C:".
        bool drive = address.scheme == "file" && address.path.empty() && is_drive(segment);
        address.path += '/';
        escape(address.path, segment, in_path);
        if (drive) address.path.back() = ':';
    }
}

// ---- the forms of an address after its scheme

// host/path, after the slashes
bool read_with_host(Address& address, std::string_view rest) {
    bool web = web_scheme(address.scheme);
    auto authority = take_until(rest, web ? "/\\" : "/");
    if (!read_authority(address, authority)) return false;
    if (web || !rest.empty()) add_path(address, rest.substr(rest.empty() ? 0 : 1));
    return true;
}

// The same for files, whose host may be empty and has neither user nor port; a drive may stand in its place.
bool read_file_with_host(Address& address, std::string_view rest) {
    if (!starts_with_drive(rest)) {
        auto host = take_until(rest, "/\\");
        if (!host.empty() && !read_host(address, host)) return false;
        if (address.host == "localhost") address.host.clear();
        if (!rest.empty()) rest.remove_prefix(1);
    }
    add_path(address, rest);
    return true;
}

// Continues its base, whose members the address has already.
void read_relative(Address& address, std::string_view rest, bool absolute) {
    // An empty reference keeps the path and query of the base; parse then replaces the query if
    // the reference has one.
    if (rest.empty()) return;
    address.query.reset();
    if (absolute) rest.remove_prefix(1);
    bool other_drive = address.scheme == "file" && starts_with_drive(rest);
    // A path from the root stays on the drive of the base: "/x" against "/C:/a/b" gives "/C:/x". A
    // reference with its own drive replaces the whole path.
    bool keeps_drive = address.scheme == "file" && !other_drive && starts_with_drive(std::string_view(address.path).substr(1));
    if (absolute || other_drive) address.path.resize(keeps_drive ? 3 : 0);
    else shorten(address);
    add_path(address, rest);
}

// The length of the scheme that the text begins with, or 0.
std::size_t scheme_length(std::string_view text) {
    auto is_part = [](char c) { return is_letter(c) || is_digit(c) || c == '+' || c == '-' || c == '.'; };
    auto colon = text.find(':');
    if (colon == text.npos || colon == 0 || !is_letter(text[0])) return 0;
    // A slash before the colon rules out a scheme: "a/b:c" is a path.
    return std::ranges::all_of(text.substr(0, colon), is_part) ? colon : 0;
}

// What stands behind the first such character, which is cut off with it.
std::optional<std::string_view> take_behind(std::string_view& text, char mark) {
    auto at = text.find(mark);
    if (at == text.npos) return std::nullopt;
    auto behind = text.substr(at + 1);
    text = text.substr(0, at);
    return behind;
}

}

std::optional<Address> Address::parse(std::string_view text, const Address* base) {
    auto cleaned = valid_utf8(text);
    std::erase_if(cleaned, [](char c) { return c == '\t' || c == '\n' || c == '\r'; });
    // `rest`, the fragment and the query are views into `cleaned`, which must not change from here
    // on.
    std::string_view rest = cleaned;
    auto is_blank = [](unsigned char c) { return c <= ' '; };
    while (!rest.empty() && is_blank(rest.front())) rest.remove_prefix(1);
    while (!rest.empty() && is_blank(rest.back())) rest.remove_suffix(1);
    // The fragment goes first, for a ? behind the # belongs to it: "a#b?c" has no query.
    auto fragment = take_behind(rest, '#');
    auto query = take_behind(rest, '?');

    Address address;
    if (auto length = scheme_length(rest)) {
        address.scheme = ascii_lower(rest.substr(0, length));
        rest.remove_prefix(length + 1);
        // An address with a scheme stands alone, unless it repeats the web scheme of its base:
        // "https:x" against an https base continues that base.
        if (base && !(base->scheme == address.scheme && web_scheme(address.scheme))) base = nullptr;
    } else {
        if (!base) return std::nullopt;
        bool opaque = base->host_kind == Host::none && !base->path.starts_with('/');
        // A base such as "mailto:a" has no path to continue, so only a bare fragment can be added
        // to it.
        if (opaque && (!rest.empty() || query || !fragment)) return std::nullopt;
        address.scheme = base->scheme;
    }

    bool web = web_scheme(address.scheme), file = address.scheme == "file";
    std::string_view slashes = web ? "/\\" : "/";
    auto slash_count = std::min(rest.find_first_not_of(slashes), rest.size());
    if (file) address.host_kind = Host::opaque;
    if (file && slash_count >= 2) {
        if (!read_file_with_host(address, rest.substr(2))) return std::nullopt;
    } else if (!file && (slash_count >= 2 || (web && !base))) {
        // Web schemes take any number of slashes, even none: "https:example.org" has a host.
        // Others take just two, and a third begins the path.
        if (!read_with_host(address, rest.substr(web ? slash_count : 2))) return std::nullopt;
    } else if (base) {
        address = *base;
        read_relative(address, rest, slash_count == 1);
    } else if (file || slash_count == 1) {
        add_path(address, rest.substr(slash_count));
    } else {
        address.path = escape(rest, in_opaque_text);
        // Once the query and fragment are taken away, a blank at the end would be lost when the
        // text is parsed again.
        if ((query || fragment) && address.path.ends_with(' ')) address.path.replace(address.path.size() - 1, 1, "%20");
    }
    if (query) address.query = escape(*query, web ? in_web_query : in_query);
    address.fragment.reset();
    if (fragment) address.fragment = escape(*fragment, in_fragment);
    return address;
}

std::string Address::text() const {
    std::string text = scheme + ":";
    if (host_kind != Host::none) {
        text += "//" + user;
        if (!password.empty()) text += ":" + password;
        if (!user.empty() || !password.empty()) text += "@";
        text += host;
        if (port) text += fmt::format(":{}", *port);
    } else if (path.starts_with("//")) {
        text += "/.";                                         // or the path would read as a host
    }
    text += path;
    if (query) text += "?" + *query;
    if (fragment) text += "#" + *fragment;
    return text;
}

std::string Address::origin() const {
    if (!web_scheme(scheme) || scheme == "file") return "null";
    return scheme + "://" + host + (port ? fmt::format(":{}", *port) : "");
}

std::string percent_decode(std::string_view text) {
    std::string bytes;
    for (std::size_t i = 0; i < text.size(); ++i) {
        // A % without two hexadecimal digits behind it stays as it is: "%4" and "%zz" come out
        // unchanged.
        int high = text[i] == '%' && i + 2 < text.size() ? hexadecimal_value(text[i + 1]) : -1;
        int low = high < 0 ? -1 : hexadecimal_value(text[i + 2]);
        if (low >= 0) i += 2;
        bytes += low < 0 ? text[i] : char(high << 4 | low);
    }
    return bytes;
}

std::string encode_component(std::string_view text) { return escape(text, in_component); }

std::string encode_form(const std::vector<std::pair<std::string, std::string>>& fields) {
    std::string form;
    // A blank becomes + and a real + becomes %2B, so that decode_form can tell them apart.
    auto add = [&](std::string_view text) {
        for (char c : text)
            if (c == ' ') form += '+';
            else escape(form, {&c, 1}, in_form);
    };
    for (auto& [name, value] : fields) {
        if (!form.empty()) form += '&';
        add(name);
        form += '=';
        add(value);
    }
    return form;
}

std::vector<std::pair<std::string, std::string>> decode_form(std::string_view text) {
    std::vector<std::pair<std::string, std::string>> fields;
    auto decode = [](std::string text) {
        // This must come before the decoding, or a + that was written as %2B would become a blank
        // too.
        std::ranges::replace(text, '+', ' ');
        return valid_utf8(percent_decode(text));
    };
    for (auto field : split(text, '&')) {
        if (field.empty()) continue;
        // This also shortens `field` to its name, so it must come first. "a=b=c" gives "a" and
        // "b=c"; without = the value is empty.
        auto value = take_behind(field, '=');
        fields.emplace_back(decode(std::string(field)), decode(std::string(value.value_or(""))));
    }
    return fields;
}
