/*
 * Sends https requests through curl and hands out the answers piece by piece. Client::open makes a
 * Transfer for an address, works on it until the head is complete, and starts a new one for each
 * redirect that the profile allows. The last Transfer goes into a Stream, whose read works on it
 * further; Client::send does both and collects the body. A request moves on only inside
 * work_until, on the thread of whoever waits in open or read. Client and transfers share the
 * Lines, so a Stream can outlive its Client.
 */
#include "net/client.h"
#include "base/clock.h"
#include "base/digest.h"
#include "base/freed_by.h"
#include "base/text.h"
#include "net/endpoints.h"
#include <algorithm>
#include <array>
#include <atomic>
#include <charconv>
#include <climits>
#include <curl/curl.h>
#include <mutex>

namespace net {

namespace {

constexpr std::size_t largest_head = 262'144;
constexpr std::size_t most_idle_lines = 8;
constexpr std::chrono::milliseconds longest_sleep{100};       // so often are the time limits looked at

using Instant = std::chrono::steady_clock::time_point;

// Zero or less means no limit. The largest instant then loses every std::min against a real limit.
Instant after(Seconds time) {
    if (time <= Seconds::zero()) return Instant::max();
    return steady_now() + std::chrono::duration_cast<std::chrono::steady_clock::duration>(time);
}

// The length is given because the zero byte would otherwise end the set after two characters. Any
// of the three in a method or header could end its line early and begin another.
bool has_line_break(std::string_view text) { return text.find_first_of(std::string_view("\r\n\0", 3)) != text.npos; }

// Compared exactly, so "get" counts as an order. This decides whether a request may be repeated on
// a kept connection and whether it follows redirects.
bool is_question(const Request& request) { return request.method == "GET" || request.method == "HEAD"; }

// open asks this for each address it goes to, so a redirect to plain http is refused as well.
bool can_be_sent(const Request& request, const std::optional<Address>& address) {
    return address && address->scheme == "https" && !address->host.empty() && !has_line_break(request.method) &&
           std::ranges::none_of(request.headers, [](auto& header) {
               return has_line_break(header.first) || has_line_break(header.second);
           });
}

// Only the host that a request was made for may see who asks.
void drop_credentials(Headers& headers) {
    // By name, whatever the case: "X-Api-Key" and "COOKIE" go, "Accept" stays.
    std::erase_if(headers, [](auto& header) {
        const std::string_view name = header.first;
        return same_ignoring_ascii_case(name, "authorization") || same_ignoring_ascii_case(name, "cookie") ||
               same_ignoring_ascii_case(name.substr(0, 2), "x-");
    });
}

using Handle = std::unique_ptr<CURL, FreedBy<curl_easy_cleanup>>;
using Line = std::unique_ptr<CURLM, FreedBy<curl_multi_cleanup>>;
using List = std::unique_ptr<curl_slist, FreedBy<curl_slist_free_all>>;

// curl copies the text and answers the head of the list, which is the old head unless the list was
// empty. It is released first, or reset would free the list that was just made longer.
void add(List& list, const std::string& text) { list.reset(curl_slist_append(list.release(), text.c_str())); }

}

// The first header of that name counts. The view points into this Head and lasts no longer than
// its headers.
std::optional<std::string_view> Head::header(std::string_view name) const {
    auto found =
        std::ranges::find_if(headers, [&](auto& header) { return same_ignoring_ascii_case(header.first, name); });
    if (found == headers.end()) return std::nullopt;
    return found->second;
}

// False only when another length was declared. The texts are compared, so "0100" does not match
// 100 bytes.
bool Head::may_have(std::uint64_t bytes) const {
    const auto told = header("content-length");
    return !told || *told == std::to_string(bytes);
}

// Takes both forms of the header. "120" and "+120" give 120 seconds; a date gives the time from
// now until then, or zero if it has passed. A missing or unreadable header gives zero too.
Seconds Head::retry_after() const {
    std::string text(header("retry-after").value_or(""));
    std::uint64_t seconds = 0;
    const char* const end = text.data() + text.size();
    const auto [rest, problem] = std::from_chars(text.data() + text.starts_with('+'), end, seconds);
    if (problem == std::errc() && rest == end) return Seconds(seconds);
    const std::time_t date = curl_getdate(text.c_str(), nullptr);
    return date < 0 ? Seconds() : std::max(Seconds(date) - Seconds(now_unix_ms() / 1000.0), Seconds());
}

// A line keeps the connections that its requests opened. It serves one request at a time; the next one to the same
// host gets the same line and need not connect again.
struct Client::Lines {
    struct Idle { std::string host; Line line; };

    std::shared_ptr<const Endpoints> endpoints;
    std::mutex mutex;
    std::vector<Idle> idle;                                   // the one used last stands last
    // Set by one thread and read by others, and not taken back: transfers that still wait, and
    // those begun later, fail as stopped.
    std::atomic<bool> ended = false;

    // The line leaves the list under the lock, so no two transfers get the same one: curl does not
    // let two threads work on one multi handle at a time.
    Line take(const std::string& host) {
        std::lock_guard lock(mutex);
        auto found = std::ranges::find(idle, host, &Idle::host);
        if (found == idle.end()) return Line(curl_multi_init());
        Line line = std::move(found->line);
        idle.erase(found);
        return line;
    }

    void give_back(std::string host, Line line) {
        Idle oldest;                                          // hangs up after the lock is gone
        std::lock_guard lock(mutex);
        idle.push_back({std::move(host), std::move(line)});
        // With eight lines idle, a ninth is added first and then the front one goes, which has
        // been unused longest.
        if (idle.size() <= most_idle_lines) return;
        oldest = std::move(idle.front());
        idle.erase(idle.begin());
    }
};

// One request to one address, with what has arrived of its answer.
struct Stream::Transfer {
    const std::shared_ptr<Client::Lines> lines;
    const Profile profile;
    // Kept here for the whole transfer, because curl reads the body from it without making a copy.
    Request request;
    const Instant end;                                        // of everything
    // Must stand before line: members are initialised in this order, and the line is chosen by
    // host.
    const std::string host;
    Line line;
    List headers, detour;
    Handle handle;

    Head head;
    std::size_t head_size = 0;
    bool has_head = false;
    std::string arrived;                                      // of the body, and not all read yet
    std::size_t taken = 0;                                    // of what arrived
    // Counts the whole body, also what was read and dropped from arrived, so the size limit holds
    // for the sum.
    std::uint64_t received = 0;
    // Empty while the request runs. CURLE_OK means that the body is complete.
    std::optional<CURLcode> result;

    Transfer(std::shared_ptr<Client::Lines> from, const Profile& profile, Request request, const Address& address,
             Instant end);
    // curl wants the handle taken off the line before it is cleaned up. The connections belong to
    // the line and stay open for the next request to this host.
    ~Transfer() {
        curl_multi_remove_handle(line.get(), handle.get());
        handle.reset();
        lines->give_back(host, std::move(line));
    }

    // Depends on the status, so it means something only once the head is there.
    std::uint64_t largest() const { return head.good() ? profile.largest_answer : profile.largest_refusal; }
    std::optional<std::string_view> redirect() const;
    bool announces_too_much() const;

    // Works on the request until `reached` says so or it has ended.
    template <class F> std::expected<void, Failure> work_until(F reached, Instant limit, Failure otherwise) {
        // Ends the poll below at once when the caller asks to stop. Client::end does not wake it
        // and is noticed after 100 ms at the latest.
        std::stop_callback wake(request.stop, [this] { curl_multi_wakeup(line.get()); });
        while (!reached()) {
            if (request.stop.stop_requested() || lines->ended) return std::unexpected(Failure::stopped);
            // A request that has ended without reaching the goal fails just like one that ran out
            // of time. The limit is for this wait, end for the whole request with its redirects.
            if (result || steady_now() >= std::min(limit, end)) return std::unexpected(otherwise);
            int running = 0, waiting = 0;
            curl_multi_perform(line.get(), &running);
            while (auto* message = curl_multi_info_read(line.get(), &waiting))
                if (message->msg == CURLMSG_DONE) result = message->data.result;
            if (!reached() && !result) curl_multi_poll(line.get(), nullptr, 0, longest_sleep.count(), nullptr);
        }
        return {};
    }

    // curl_easy_setopt is variadic and converts nothing, so numbers must come as long, or as
    // curl_off_t for the _LARGE options. Hence 1L and long{...} at the calls.
    template <class V> void set(CURLoption option, V value) { curl_easy_setopt(handle.get(), option, value); }
    void choose_way(const std::string* target);
    void write_request();
    // As curl calls them. An answer other than the whole size ends the request.
    static std::size_t take_header(const char* line, std::size_t, std::size_t size, Transfer* transfer);
    static std::size_t take_body(const char* bytes, std::size_t, std::size_t size, Transfer* transfer);
    static std::size_t give_upload(char* into, std::size_t, std::size_t size, Transfer* transfer);
};

// curl is given the address of this object for its callbacks, so a Transfer must stay where it was
// made. Stream moves just the pointer to it.
Stream::Transfer::Transfer(std::shared_ptr<Client::Lines> from, const Profile& profile, Request asked,
                           const Address& address, Instant end)
    : lines(std::move(from)), profile(profile), request(std::move(asked)), end(end), host(address.host),
      line(lines->take(host)), handle(curl_easy_init()) {
    head.address = address.text();
    choose_way(lines->endpoints->detour(address));
    write_request();
    set(CURLOPT_HEADERDATA, this);
    set(CURLOPT_HEADERFUNCTION, take_header);
    set(CURLOPT_WRITEDATA, this);
    set(CURLOPT_WRITEFUNCTION, take_body);
    curl_multi_add_handle(line.get(), handle.get());
}

void Stream::Transfer::choose_way(const std::string* target) {
    set(CURLOPT_PROTOCOLS_STR, "https");
    set(CURLOPT_HTTP_VERSION, long{CURL_HTTP_VERSION_1_1});
    set(CURLOPT_SUPPRESS_CONNECT_HEADERS, 1L);
    set(CURLOPT_NOSIGNAL, 1L);
    set(CURLOPT_BUFFERSIZE, 262'144L);                        // packages arrive quicker than in its usual small pieces
    set(CURLOPT_QUICK_EXIT, 1L);                              // a name that is still being looked up holds nobody back
    // For curl a zero is its own default of 300 seconds, so "no limit" is written as the largest
    // int. 2.5 seconds become 2500.
    const bool has_limit = profile.connect > Seconds::zero();
    set(CURLOPT_CONNECTTIMEOUT_MS, has_limit ? static_cast<long>(profile.connect.count() * 1000) : long{INT_MAX});
    if (!target) return;

    // The empty host and port before the target match every connection: "somewhere:8443" becomes
    // "::somewhere:8443". Address, Host header and the name in the certificate stay those of the
    // request. The empty proxy also switches off one from the environment.
    add(detour, "::" + *target);
    set(CURLOPT_CONNECT_TO, detour.get());
    set(CURLOPT_PROXY, "");
    auto& authority = lines->endpoints->certificate_authority;
    if (!authority.empty()) set(CURLOPT_CAINFO, authority.c_str());
}

void Stream::Transfer::write_request() {
    set(CURLOPT_URL, head.address.c_str());
    set(CURLOPT_PATH_AS_IS, 1L);
    set(CURLOPT_HTTP_CONTENT_DECODING, 0L);
    set(CURLOPT_USERAGENT, profile.agent.c_str());
    add(headers, "Expect:");                                  // not what curl would say by itself
    add(headers, "Content-Type:");
    // To curl "Name:" means leaving a header out, and "Name;" means sending it without a value.
    for (auto& [name, value] : request.headers) add(headers, value.empty() ? name + ";" : name + ": " + value);
    set(CURLOPT_HTTPHEADER, headers.get());
    // Questions end here: a body or upload in such a request is not sent.
    if (is_question(request)) return set(CURLOPT_NOBODY, long{request.method == "HEAD"});

    // On a connection that was kept, curl repeats a request that got no answer. Only questions may be repeated.
    set(CURLOPT_FRESH_CONNECT, 1L);
    set(CURLOPT_POST, 1L);
    set(CURLOPT_CUSTOMREQUEST, request.method.c_str());
    // An upload goes before a body. The size is told apart from the data, so a body may contain
    // zero bytes.
    const auto size = request.upload ? request.upload->size : request.body.size();
    set(CURLOPT_POSTFIELDSIZE_LARGE, static_cast<curl_off_t>(size));
    if (!request.upload) return set(CURLOPT_POSTFIELDS, request.body.data());
    set(CURLOPT_READDATA, this);
    set(CURLOPT_READFUNCTION, give_upload);
}

std::size_t Stream::Transfer::take_header(const char* line, std::size_t, std::size_t size, Transfer* transfer) {
    Head& head = transfer->head;
    // Summed over all heads of the answer, those of interim answers included. Returning 0 for a
    // line that is not empty makes curl break off.
    if ((transfer->head_size += size) > largest_head) return 0;       // lines that follow the body count too
    if (transfer->has_head) return size;
    const std::string_view text(line, size);
    // Each status line begins a new head, and the empty line completes it only from status 200 on.
    // With a 103 before a 200, the headers of the 103 are dropped and open waits for the end of
    // the second head.
    if (text.starts_with("HTTP/")) {
        long status = 0;
        curl_easy_getinfo(transfer->handle.get(), CURLINFO_RESPONSE_CODE, &status);
        head.status = static_cast<int>(status);
        head.headers.clear();
    } else if (auto colon = text.find(':'); colon != text.npos)
        head.headers.emplace_back(text.substr(0, colon), trim(text.substr(colon + 1)));
    else if (trim(text).empty()) transfer->has_head = head.status >= 200;
    return size;
}

// Counted before it is stored, so a piece that goes over the limit is not kept. received stays
// above the limit, by which Stream::read knows why curl broke off.
std::size_t Stream::Transfer::take_body(const char* bytes, std::size_t, std::size_t size, Transfer* transfer) {
    transfer->received += size;
    if (transfer->received > transfer->largest()) return 0;
    transfer->arrived.append(bytes, size);
    return size;
}

std::size_t Stream::Transfer::give_upload(char* into, std::size_t, std::size_t size, Transfer* transfer) {
    // To curl a 0 would be the regular end of the body. A source that runs dry before the promised
    // size ends the request instead.
    const std::size_t count = transfer->request.upload->read(std::as_writable_bytes(std::span(into, size)));
    return count > 0 ? count : CURL_READFUNC_ABORT;
}

// Where a question is sent on to. Orders (POST and its like) never are.
std::optional<std::string_view> Stream::Transfer::redirect() const {
    constexpr std::array statuses{301, 302, 303, 307, 308};
    if (!is_question(request) || std::ranges::find(statuses, head.status) == statuses.end()) return std::nullopt;
    return head.header("location");
}

// The declared length is enough to refuse a body before it is read.
bool Stream::Transfer::announces_too_much() const {
    // Stays -1 when no length was declared; then take_body alone keeps the limit. An answer to
    // HEAD declares the length of a body that does not come, so it is left out.
    curl_off_t length = -1;
    curl_easy_getinfo(handle.get(), CURLINFO_CONTENT_LENGTH_DOWNLOAD_T, &length);
    return request.method != "HEAD" && length > 0 && static_cast<std::uint64_t>(length) > largest();
}

Stream::Stream(std::unique_ptr<Transfer> transfer) : transfer(std::move(transfer)) {}
Stream::Stream(Stream&&) noexcept = default;
Stream& Stream::operator=(Stream&&) noexcept = default;
// Defaulted here, where Transfer is complete, as unique_ptr needs that to delete it.
Stream::~Stream() = default;

const Head& Stream::head() const { return transfer->head; }

// Answers 0 at the end of the body, and also for an empty span, so pass room for at least one
// byte. The time limit for reading starts anew with each call.
std::expected<std::size_t, Failure> Stream::read(std::span<std::byte> into) {
    auto& body = *transfer;
    if (body.announces_too_much()) return std::unexpected(Failure::too_large);
    auto waited = body.work_until([&] { return body.taken < body.arrived.size() || body.result == CURLE_OK; },
                                  after(body.profile.read), Failure::interrupted);
    // Must come before the failure of the wait: a body that take_body refused looks like an
    // interruption there.
    if (body.received > body.largest()) return std::unexpected(Failure::too_large);
    TRY(std::move(waited));
    std::size_t count = body.arrived.copy(reinterpret_cast<char*>(into.data()), into.size(), body.taken);
    body.taken += count;
    // The buffer is emptied once all of it is read. Of 100 bytes, a span of 60 gets 60 and then
    // 40, and after that both are reset.
    if (body.taken == body.arrived.size()) body.arrived.clear(), body.taken = 0;
    return count;
}

// Holds the whole body in memory, at most as much as the profile allows for this status.
std::expected<std::string, Failure> Stream::rest() {
    std::string body;
    std::array<std::byte, 65'536> piece;
    while (std::size_t count = TRY(read(piece))) body += text_of(std::span(piece).first(count));
    return body;
}

Client::Client(std::shared_ptr<const Endpoints> endpoints) : lines(std::make_shared<Lines>(std::move(endpoints))) {
    // A static local, so curl is set up once, by the first Client, even when several threads make
    // one.
    static const auto ready = curl_global_init(CURL_GLOBAL_DEFAULT);
    (void)ready;
}
Client::~Client() = default;
void Client::end() { lines->ended = true; }
bool Client::has_ended() const { return lines->ended; }
const Endpoints& Client::endpoints() const { return *lines->endpoints; }

std::expected<Stream, Failure> Client::open(const Profile& profile, Request request) {
    // Both limits are set once, before the first address, so redirects do not gain time.
    const Instant head_end = after(profile.head), end = after(profile.whole);
    auto address = Address::parse(request.address);
    for (int followed = 0;; ++followed) {
        if (!can_be_sent(request, address)) return std::unexpected(Failure::unsendable);
        auto transfer = std::make_unique<Stream::Transfer>(lines, profile, std::move(request), *address, end);
        TRY(transfer->work_until([&] { return transfer->has_head; }, head_end, Failure::no_answer));
        auto next = profile.follows ? transfer->redirect() : std::nullopt;
        if (!next) return Stream(std::move(transfer));
        const std::string from = address->origin();
        // next points into the transfer's head, which lives until the end of this pass. A relative
        // target is resolved against the current address, whose origin had to be noted before it
        // is overwritten.
        address = Address::parse(*next, &*address);
        // With most_redirects at 2, two are followed and the third fails. Without a follows
        // function the redirect itself is the answer.
        if (followed == profile.most_redirects || !address || !profile.follows(*address))
            return std::unexpected(Failure::redirect);
        request = std::move(transfer->request);
        // What is dropped stays dropped, even if a later redirect leads back to the first origin.
        // The old transfer gives its line back at the end of the pass, so the next one to the same
        // host can take it.
        if (address->origin() != from) drop_credentials(request.headers);
    }
}

// A refusal such as 404 is an Answer too; a Failure means that no whole answer came.
std::expected<Answer, Failure> Client::send(const Profile& profile, Request request) {
    Stream stream = TRY(open(profile, std::move(request)));
    std::string body = TRY(stream.rest());
    return Answer{stream.head(), std::move(body)};
}

}
