/*
 * A small HTTP/1.1 server on the loopback address, which speaks TLS and plain text on one port and
 * can fail on purpose. One thread accepts, and each connection gets a detached thread of its own,
 * which reads requests, asks the handler and sends the replies until one of these steps ends the
 * connection. For TLS the authority issues a certificate for the host that is asked for. The set
 * of open sockets lets the destructor wait for those threads. At the end stand simple clients that
 * talk to such a port.
 */
#include "support/web_server.h"
#include "base/address.h"
#include "base/freed_by.h"
#include "base/text.h"
#include <algorithm>
#include <arpa/inet.h>
#include <csignal>
#include <fmt/format.h>
#include <map>
#include <netinet/tcp.h>
#include <openssl/pem.h>
#include <openssl/rand.h>
#include <openssl/ssl.h>
#include <openssl/x509v3.h>
#include <poll.h>
#include <sys/socket.h>
#include <system_error>
#include <unistd.h>

namespace support {

namespace {

using Key = std::unique_ptr<EVP_PKEY, FreedBy<EVP_PKEY_free>>;
using Certificate = std::unique_ptr<X509, FreedBy<X509_free>>;
using Memory = std::unique_ptr<BIO, FreedBy<BIO_free_all>>;

// The BIO reads the text where it lies, so the text must outlive it.
Memory memory(std::string_view text) { return Memory(BIO_new_mem_buf(text.data(), static_cast<int>(text.size()))); }

std::string text_of(BIO* memory) {
    char* text = nullptr;
    auto size = BIO_get_mem_data(memory, &text);
    return {text, static_cast<std::size_t>(size)};
}

void extend(X509* certificate, int what, const std::string& value) {
    X509_EXTENSION* extension = X509V3_EXT_conf_nid(nullptr, nullptr, what, value.c_str());
    // Adds a copy, which is why the extension is still freed here.
    X509_add_ext(certificate, extension, -1);
    X509_EXTENSION_free(extension);
}

// Signed by `issuer`, or by itself.
Certificate certify(const std::string& name, EVP_PKEY* key, X509* issuer, EVP_PKEY* signer) {
    Certificate made(X509_new());
    // Versions count from zero, so this is version 3, the one that has extensions.
    X509_set_version(made.get(), 2);
    std::uint64_t serial = 0;
    RAND_bytes(reinterpret_cast<unsigned char*>(&serial), sizeof serial);
    // The shift clears the top bit, so the number stays positive within eight bytes.
    ASN1_INTEGER_set_uint64(X509_get_serialNumber(made.get()), serial >> 1);
    // Valid since yesterday, so that a clock that is a little behind does not matter, and for
    // 3,650 days from now.
    X509_gmtime_adj(X509_getm_notBefore(made.get()), -86'400);
    X509_gmtime_adj(X509_getm_notAfter(made.get()), 3'650L * 86'400);
    X509_set_pubkey(made.get(), key);
    // A common name may have no more than 64 characters. The whole host stands in the alternative
    // name below, which is where clients look.
    X509_NAME_add_entry_by_txt(X509_get_subject_name(made.get()), "CN", MBSTRING_UTF8,
                               reinterpret_cast<const unsigned char*>(name.substr(0, 64).c_str()), -1, -1, 0);
    // A certificate without an issuer names itself, so its subject has to be set before this.
    X509_set_issuer_name(made.get(), X509_get_subject_name(issuer ? issuer : made.get()));
    if (issuer) extend(made.get(), NID_subject_alt_name, "DNS:" + name);
    else extend(made.get(), NID_basic_constraints, "critical,CA:TRUE");
    // The signature covers all that was set above, so it comes last.
    X509_sign(made.get(), signer, EVP_sha256());
    return made;
}

}

struct Authority::Inside {
    Key key;
    Certificate certificate;
    std::mutex mutex;
    std::map<std::string, Certificate> issued;                // by host; all for the authority's own key

    // What a server shows to a caller that asks for `host`.
    X509* certificate_for(const std::string& host) {
        std::lock_guard lock(mutex);
        // Entries of a map stay where they are and none is ever removed, so the pointer holds
        // after the lock is gone, for as long as the authority lives.
        auto& found = issued[host];
        if (!found) found = certify(host, key.get(), certificate.get(), key.get());
        return found.get();
    }
};

Authority::Authority() : inside(std::make_shared<Inside>()) {
    inside->key.reset(EVP_EC_gen("P-256"));
    inside->certificate = certify("Local authority", inside->key.get(), nullptr, inside->key.get());
}

Authority::Authority(std::string_view certificate, std::string_view key) : inside(std::make_shared<Inside>()) {
    inside->certificate.reset(PEM_read_bio_X509(memory(certificate).get(), nullptr, nullptr, nullptr));
    inside->key.reset(PEM_read_bio_PrivateKey(memory(key).get(), nullptr, nullptr, nullptr));
}

std::string Authority::certificate() const {
    Memory text(BIO_new(BIO_s_mem()));
    PEM_write_bio_X509(text.get(), inside->certificate.get());
    return text_of(text.get());
}

std::string Authority::key() const {
    Memory text(BIO_new(BIO_s_mem()));
    PEM_write_bio_PrivateKey(text.get(), inside->key.get(), nullptr, nullptr, 0, nullptr, nullptr);
    return text_of(text.get());
}

// The first header of that name in any case of letters; a missing one looks like an empty one.
std::string Asked::header(std::string_view name) const {
    auto found =
        std::ranges::find_if(headers, [&](auto& header) { return same_ignoring_ascii_case(header.first, name); });
    return found == headers.end() ? std::string() : found->second;
}

std::string Asked::field(std::string_view name) const {
    // The query goes before the body, so it wins if both have the field.
    for (std::string_view form : {std::string_view(query), std::string_view(body)})
        for (auto& [key, value] : decode_form(form)) if (key == name) return value;
    return {};
}

Reply file_reply(const Asked& asked, std::string content, std::string type) {
    Reply reply{200, std::move(content), {{"Content-Type", std::move(type)}, {"Accept-Ranges", "bytes"}}};
    auto range = asked.header("range");
    if (!range.starts_with("bytes=")) return reply;
    std::size_t size = reply.body.size(), first = 0, last = size;
    // An open end such as "bytes=4-" reads one number and leaves `last` at the size. An empty file
    // has no valid start, so below this the size is at least one.
    if (std::sscanf(range.c_str(), "bytes=%zu-%zu", &first, &last) < 1 || first >= size)
        return {416, "", {{"Content-Range", fmt::format("bytes */{}", size)}}};
    last = std::min(last, size - 1);
    reply.status = 206;
    reply.headers.emplace_back("Content-Range", fmt::format("bytes {}-{}/{}", first, last, size));
    // Both ends are included: "bytes=2-5" of ten bytes gives four, as "bytes 2-5/10".
    reply.body = reply.body.substr(first, last - first + 1);
    return reply;
}

// A connection, and what was read from it but not used yet.
struct WebServer::Line {
    // Not closed here; the thread that `accept` started does that after the line is gone.
    int socket;
    std::unique_ptr<SSL, FreedBy<SSL_free>> tls = {};
    std::string read = {};
    // Held while the connection is at work and let go while it waits for its caller. Whoever takes
    // this mutex exclusively therefore gets it when no answer is under way.
    std::shared_lock<std::shared_mutex> busy{answering};

    void wait_for_caller() {
        // These bytes have already left the socket, so polling for them could wait forever.
        if (tls && SSL_pending(tls.get())) return;
        busy.unlock();
        pollfd caller{.fd = socket, .events = POLLIN, .revents = 0};
        ::poll(&caller, 1, -1);
        busy.lock();
    }

    // False once the caller has hung up, on an error, or after the destructor has shut the socket
    // down.
    bool more() {
        wait_for_caller();
        char piece[16'384];
        auto count = tls ? SSL_read(tls.get(), piece, sizeof piece) : ::recv(socket, piece, sizeof piece, 0);
        if (count > 0) read.append(piece, static_cast<std::size_t>(count));
        return count > 0;
    }

    bool send(std::string_view text) {
        while (!text.empty()) {
            // At most 1 MiB at a time, which fits the `int` that TLS takes. Either call may send
            // less than it was given, hence the loop.
            auto most = std::min<std::size_t>(text.size(), 1 << 20);
            auto count = tls ? SSL_write(tls.get(), text.data(), static_cast<int>(most))
                             : ::send(socket, text.data(), most, MSG_NOSIGNAL);
            if (count <= 0) return false;
            text.remove_prefix(static_cast<std::size_t>(count));
        }
        return true;
    }

    std::optional<Asked> request() {
        std::size_t end;
        while ((end = read.find("\r\n\r\n")) == read.npos) if (!more()) return std::nullopt;
        Asked asked;
        bool first = true;
        // Split at the line feed; trimming takes off the carriage return.
        for (auto line : split(std::string_view(read).substr(0, end), '\n')) {
            line = trim(line);
            if (std::exchange(first, false)) {
                auto words = split(line, ' ');
                if (words.size() != 3) return std::nullopt;
                asked.method = words[0];
                auto mark = words[1].find('?');
                // "/a?b=1" gives the path "/a" and the query "b=1". Without a mark the path is the
                // whole word.
                asked.path = words[1].substr(0, mark);
                if (mark != words[1].npos) asked.query = words[1].substr(mark + 1);
            } else if (auto colon = line.find(':'); colon != line.npos)
                asked.headers.emplace_back(line.substr(0, colon), trim(line.substr(colon + 1)));
        }
        asked.host = asked.header("host");
        read.erase(0, end + 4);
        // Without this header the text is empty and the length 0, so the request has no body.
        std::size_t length = std::strtoull(asked.header("content-length").c_str(), nullptr, 10);
        while (read.size() < length) if (!more()) return std::nullopt;
        asked.body = read.substr(0, length);
        // What remains belongs to the next request, which may have come in the same read.
        read.erase(0, length);
        return asked;
    }

    void wait_for_hang_up() { while (more()) read.clear(); }

    // False when the connection is to be closed.
    bool answer(const Reply& reply, bool with_body) {
        using enum Reply::Fault;
        if (reply.fault == silent) return wait_for_hang_up(), false;
        if (reply.fault == hangs_up) return false;
        if (reply.fault == headless) return send(reply.body), false;

        std::string head = fmt::format("HTTP/1.1 {} {}\r\n", reply.status, reply.status < 400 ? "OK" : "Refused");
        // A length given by the handler is sent as it is, even if the body has another. The caller
        // may then not find the body's end, so the last line closes the connection.
        bool has_length = false;
        for (auto& [name, value] : reply.headers) {
            head += fmt::format("{}: {}\r\n", name, value);
            has_length |= same_ignoring_ascii_case(name, "content-length");
        }
        if (!has_length) head += fmt::format("Content-Length: {}\r\n", reply.body.size());
        if (!send(head + "\r\n")) return false;
        // The answer to HEAD still tells the length of the body that is left out.
        if (!with_body) return true;

        std::string_view body = reply.body;
        // The head has promised the whole, so of ten bytes the caller gets five and then the end;
        // with `stalls` it gets five and silence.
        if (reply.fault == cut_off) return send(body.substr(0, body.size() / 2)), false;
        if (reply.fault == stalls) return send(body.substr(0, body.size() / 2)), wait_for_hang_up(), false;
        // One byte every 20 milliseconds, so 100 bytes take about two seconds.
        if (reply.fault == trickles)
            for (; !body.empty(); body.remove_prefix(1)) {
                if (!send(body.substr(0, 1))) return false;
                std::this_thread::sleep_for(std::chrono::milliseconds(20));
            }
        // The pace is in bytes a second, sent in twenty steps: 1000 makes 50 bytes every 50
        // milliseconds. It has to be 0, for no limit, or at least 20, since a smaller one gives
        // steps of nothing.
        for (; reply.pace && !body.empty(); body.remove_prefix(std::min(body.size(), reply.pace / 20))) {
            if (!send(body.substr(0, reply.pace / 20))) return false;
            std::this_thread::sleep_for(std::chrono::milliseconds(50));
        }
        return send(body) && !has_length;
    }
};

WebServer::WebServer(Authority signer, std::uint16_t port, Handler handler)
    : authority(std::move(signer)), handler(std::move(handler)) {
    std::signal(SIGPIPE, SIG_IGN);                            // TLS cannot be told to do without it
    listener = ::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    int on = 1;
    ::setsockopt(listener, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
    sockaddr_in place{
        .sin_family = AF_INET, .sin_port = htons(port), .sin_addr = {htonl(INADDR_LOOPBACK)}, .sin_zero = {}};
    auto* address = reinterpret_cast<sockaddr*>(&place);
    socklen_t size = sizeof place;
    // The last call writes the real address back into `place`, so port 0 asks the system for a
    // free one and `own_port` tells which it was.
    if (::bind(listener, address, size) || ::listen(listener, 512) || ::getsockname(listener, address, &size)) {
        // Kept first, because closing may set another error.
        int reason = errno;
        ::close(listener);
        throw std::system_error(reason, std::generic_category(), fmt::format("port {}", port));
    }
    own_port = ntohs(place.sin_port);
    // Started last, when the listener and the port are ready for it.
    accepting = std::thread([this] { accept(); });
}

WebServer::~WebServer() {
    ::shutdown(listener, SHUT_RDWR);
    // The shutdown above makes the accepting call fail, which ends that thread. Only after it is
    // joined can no new socket join the set, so that shutting down all of them reaches every
    // connection. The wait gives up the mutex, which the connection threads need to take
    // themselves out.
    accepting.join();
    std::unique_lock lock(mutex);
    for (int socket : open) ::shutdown(socket, SHUT_RDWR);
    all_closed.wait(lock, [this] { return open.empty(); });
    ::close(listener);
}

void WebServer::accept() {
    for (int socket; (socket = ::accept4(listener, nullptr, nullptr, SOCK_CLOEXEC)) >= 0;) {
        const int on = 1;                                     // a body does not wait until its head has been confirmed
        ::setsockopt(socket, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
        std::lock_guard lock(mutex);
        // Entered before its thread starts, so the thread always finds it there to erase.
        open.insert(socket);
        std::thread([this, socket] {
            {
                Line line{socket};
                serve(line);
                // The TLS state goes before OpenSSL's data for this thread is released. The scope
                // then ends the line, and with it the shared lock, before the socket is closed.
                line.tls.reset();
                OPENSSL_thread_stop();
            }
            std::lock_guard lock(mutex);
            // Erased and closed under one lock, or the destructor might shut down a number that
            // the system has already given to another socket. The notice is also sent under it,
            // since the destructor may go on to destroy the condition as soon as the set is empty
            // and the lock is free.
            open.erase(socket);
            ::close(socket);
            all_closed.notify_all();
        }).detach();
    }
}

void WebServer::serve(Line& line) {
    line.wait_for_caller();
    char first = 0;
    // Only peeks, so that the byte is still there for the TLS handshake or for the request.
    if (::recv(line.socket, &first, 1, MSG_PEEK) <= 0) return;
    std::unique_ptr<SSL_CTX, FreedBy<SSL_CTX_free>> context;
    if (constexpr char tls_handshake = 22; first == tls_handshake) {
        context.reset(SSL_CTX_new(TLS_server_method()));
        // Runs during the handshake, when the name the caller wants is known. A caller that names
        // none gets the certificate for "localhost".
        SSL_CTX_set_cert_cb(context.get(), [](SSL* tls, void* inside) {
            auto* signer = static_cast<Authority::Inside*>(inside);
            const char* host = SSL_get_servername(tls, TLSEXT_NAMETYPE_host_name);
            return int{SSL_use_certificate(tls, signer->certificate_for(host ? host : "localhost")) &&
                       SSL_use_PrivateKey(tls, signer->key.get())};
        }, authority.inside.get());
        line.tls.reset(SSL_new(context.get()));
        SSL_set_fd(line.tls.get(), line.socket);
        if (SSL_accept(line.tls.get()) != 1) return;
    }
    // One connection serves request after request, until reading fails or an answer says to close.
    while (auto asked = line.request())
        if (!line.answer(handler(*asked), asked->method != "HEAD")) return;
}

files::File connect_to(std::uint16_t port) {
    // Owns the socket, so it is closed on the failing path too, where the caller gets an empty
    // file.
    files::File line(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
    const sockaddr_in place{
        .sin_family = AF_INET, .sin_port = htons(port), .sin_addr = {htonl(INADDR_LOOPBACK)}, .sin_zero = {}};
    if (::connect(line.fd(), reinterpret_cast<const sockaddr*>(&place), sizeof place)) return {};
    return line;
}

std::string exchange(std::uint16_t port, std::string_view bytes) {
    const files::File line = connect_to(port);
    ::send(line.fd(), bytes.data(), bytes.size(), MSG_NOSIGNAL);
    std::string answer;
    char piece[4096];
    ssize_t count;
    // Reads until the other side closes; no length is looked at, and the head is part of the
    // answer.
    while ((count = ::recv(line.fd(), piece, sizeof piece, 0)) > 0)
        answer.append(piece, static_cast<std::size_t>(count));
    return count < 0 ? "" : answer;                           // browsers show nothing of a line that was cut
}

std::string browse(std::string_view text) {
    // The address must have a port and a query, as both are used without asking. The request goes
    // out in plain text, whatever the scheme.
    const auto address = Address::parse(text).value();
    return support::exchange(*address.port, fmt::format("GET {}?{} HTTP/1.1\r\nHost: {}:{}\r\n\r\n", address.path, *address.query, address.host, *address.port));
}

}
