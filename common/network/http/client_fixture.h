// client_fixture.h: an HTTP client for tests, over the stack's loopback. On port 443 it speaks TLS.
//
//     http_answer answer = test_client{80}.get("/index.html");
#pragma once

#include <string>

#include "common/base/digest/base64.h"
#include "common/network/http/http_resource.h"
#include "common/network/http/syntax.h"
#include "common/network/http/tls/openssl_owner.h"
#include "ports/openssl/openssl_port.h"
#include "testing/loopback.h"

struct http_answer {
    int status = 0;  // 0: the connection ended without one
    http_pairs fields;
    std::string body;

    std::string field(std::string_view name) const
    {
        const std::string *value = http_find(fields, name);
        return value ? *value : "";
    }
};

// A line for the `fields` of a request. `credentials` are "user:password".
inline std::string basic_login(std::string_view credentials)
{
    return "Authorization: Basic " + base64_text(credentials) + "\r\n";
}

// Holds one connection, on which a test may send several requests in a row. To send a request in
// parts, call write() repeatedly and then read_answer().
class test_client {
public:
    // On ports other than 443 `session` stays null, and by that write() and receive() know to use
    // the bare socket.
    explicit test_client(std::uint16_t port, int highest_tls_version = TLS1_3_VERSION)
        : socket{test_socket::connect(port)}
    {
        if (port != https_port)
            return;
        openssl_owner<SSL_CTX> context{SSL_CTX_new(TLS_client_method())};
        SSL_CTX_set_security_level(context.get(), 0);  // the others exclude TLS 1.1
        SSL_CTX_set_max_proto_version(context.get(), highest_tls_version);
        // SSL_new takes its own reference to the context, so the local owner may let go of it when
        // the constructor returns.
        session.reset(SSL_new(context.get()));
        BIO *stream = openssl_port_socket(socket.number(), false);  // which doesn't own the socket
        SSL_set_bio(session.get(), stream, stream);
        SSL_connect(session.get());
    }

    bool write(std::string_view data)
    {
        if (!session)
            return socket.write(data);
        return SSL_write(session.get(), data.data(), static_cast<int>(data.size())) > 0;
    }

    // An answer to HEAD has no body, whatever its length says.
    http_answer read_answer(bool has_body = true)
    {
        constexpr std::string_view version = "HTTP/1.1 ";
        http_answer answer;
        std::string status_line = read_line();
        // At the end of the connection read_line() gives an empty line, so the status stays 0 here
        // too.
        if (!status_line.starts_with(version))
            return answer;
        answer.status = std::stoi(status_line.substr(version.size()));
        for (std::string line; !(line = read_line()).empty();) {
            std::string_view value = line;
            // Cuts the name off the front: "Content-Length: 5" leaves "5" in `value`.
            std::string_view name = str_take_until(value, ": ");
            answer.fields.push_back({std::string{name}, std::string{value}});
        }
        // An interim answer such as 100 has no body. The final one comes from another call of
        // read_answer().
        if (has_body && answer.status >= 200)
            answer.body = read_body(answer);
        return answer;
    }

    // Not for HEAD: it would wait for the body that Content-Length announces.
    http_answer send(std::string_view request)
    {
        write(request);
        return read_answer();
    }

    // `fields` are whole lines, each with its own "\r\n", such as basic_login() makes.
    http_answer get(const std::string &target, const std::string &fields = {})
    {
        return send("GET " + target + " HTTP/1.1\r\nHost: " + host + "\r\n" + fields + "\r\n");
    }

    http_answer post(const std::string &target, const std::string &body,
                     const std::string &fields = {})
    {
        return send("POST " + target + " HTTP/1.1\r\nHost: " + host + "\r\n" + fields +
                    "Content-Length: " + std::to_string(body.size()) + "\r\n\r\n" + body);
    }

    // Waits for the end of the connection, a minute at most.
    bool is_closed_by_server()
    {
        // If data comes instead, the result is false, and the data stays in `unread_` for the next
        // read_answer().
        return !receive() && tfGetSocketError(socket.number()) != TM_EWOULDBLOCK;
    }

    test_socket socket;
    openssl_owner<SSL> session;
    std::string host = "printer";

private:
    bool receive()
    {
        char piece[16384];
        int length = session ? SSL_read(session.get(), piece, sizeof piece)
                             : tfRecv(socket.number(), piece, sizeof piece);
        // An error gives a negative length, which append() would take for a huge size.
        unread_.append(piece, std::max(length, 0));
        return length > 0;
    }

    // Returns fewer bytes than asked only when receive() fails first. A count of npos therefore
    // reads to the end of the connection.
    std::string read(std::size_t count)
    {
        while (unread_.size() < count && receive()) {
        }
        std::string data = unread_.substr(0, count);
        unread_.erase(0, count);
        return data;
    }

    std::string read_line()
    {
        while (unread_.find("\r\n") == unread_.npos && receive()) {
        }
        // From "ab\r\ncd" this takes "ab", and the erase() below drops the line end. Without a
        // line end, find() gives npos and the whole rest is taken.
        std::string line = read(std::min(unread_.find("\r\n"), unread_.size()));
        unread_.erase(0, 2);
        return line;
    }

    std::string read_body(const http_answer &answer)
    {
        if (std::string length = answer.field("Content-Length"); !length.empty())
            return read(std::stoul(length));
        if (answer.field("Transfer-Encoding") != "chunked")
            return read(std::string::npos);
        std::string body;
        std::size_t size;
        do {
            // The size is hexadecimal: "1a" is 26. An empty line from a lost connection gives 0,
            // which ends the loop.
            size = std::strtoul(read_line().c_str(), nullptr, 16);
            body += read(size);
            read_line();  // the line end after each chunk
        } while (size > 0);
        return body;
    }

    // What was received beyond the last read. It may already be the start of the next answer.
    std::string unread_;
};
