/*
 * Holds an FTP dialogue over one control connection and sends a file's bytes over a second one.
 * Commands leave through send(), and replies come back through read_line() and read_reply() into
 * line_ and code_. The first failure stays in result_ and turns later calls of ask() and expect()
 * into no-ops, so a caller may run several steps and look at result() once. send_data() and
 * end_data() don't touch result_: their return value alone tells the caller that the upload was
 * broken off.
 */
#include "common/network/ftp/ftp_session.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>

#include "common/network/dns/dns.h"
#include "common/network/sockets/tcp_connect.h"
#include "kits/kernel/kernel.h"
#include "kits/tcpip/sockets.h"

namespace {

constexpr std::size_t longest_line = 2046;
constexpr std::size_t code_length = 3;  // of a reply
constexpr std::uint32_t cancel_check_ms = 250;

}  // namespace

ftp_session::ftp_session(const std::string &host, std::uint16_t port,
                         const std::atomic<bool> *is_cancelled)
    : is_cancelled_{is_cancelled}
{
    std::uint32_t address;
    // A failed look-up leaves control_ at -1, so the test below covers both failures.
    if (dns_resolve_hostname(host.c_str(), &address, is_cancelled) == 0) {
        address_ = inet_addr_to_text(address);
        control_ = tcp_connect(address_.c_str(), port, ftp_timeout_ms, is_cancelled);
    }
    if (control_ < 0)
        note_result(FTP_FAILED);
    else
        FTP_LOG(LOG_INFO, "Connected to %s:%u\n", address_.c_str(), port);
}

ftp_session::~ftp_session()
{
    // After a failure this sends nothing, so the destructor doesn't wait another five seconds for
    // a silent server.
    ask("QUIT", "", {ftp_closing, ftp_ready});
    tfClose(control_);
}

int ftp_session::ask(const char *command, const std::string &argument)
{
    if (result_ == 0)
        note_result(send(command, argument));
    if (result_ == 0)
        note_result(read_reply());
    return result_ == 0 ? code_ : 0;
}

void ftp_session::ask(const char *command, const std::string &argument,
                      std::initializer_list<int> expected)
{
    ask(command, argument);
    check(expected);
}

void ftp_session::expect(std::initializer_list<int> expected)
{
    if (result_ == 0)
        note_result(read_reply());
    check(expected);
}

void ftp_session::check(std::initializer_list<int> expected)
{
    // code_ is kept when the reply is refused: log_in() needs it to tell a final 530 from a 4xx.
    if (result_ == 0 && std::ranges::find(expected, code_) == expected.end()) {
        FTP_LOG(LOG_ERR, "Code %d not expected\n", code_);
        note_result(FTP_REFUSED);
    }
}

// The reply names an address too. It isn't used: a server behind a NAT names one that can't be
// reached, and a hostile one could name somebody else's.
int ftp_session::open_data_connection()
{
    ask("PASV", "", {ftp_passive});
    if (result_ != 0)
        return -1;
    // The search starts behind the code, or the 227 itself would count as the first number.
    std::size_t numbers = line_.find_first_of("0123456789", code_length);
    unsigned port_high = 0, port_low = 0;
    if (numbers == std::string::npos ||
        std::sscanf(&line_[numbers], "%*u,%*u,%*u,%*u,%u,%u", &port_high, &port_low) != 2) {
        FTP_LOG(LOG_ERR, "No IP address in PASV response\n");
        note_result(FTP_FAILED);
        return -1;
    }
    // "195,80" gives 195 * 256 + 80 = 50000.
    auto port = static_cast<std::uint16_t>(port_high * 256 + port_low % 256);
    FTP_LOG(LOG_INFO, "New data port is %u\n", port);
    int data = tcp_connect(address_.c_str(), port, ftp_timeout_ms, is_cancelled_);
    if (data < 0)
        note_result(FTP_NO_DATA_CONNECTION);
    return data;
}

bool ftp_session::send_data(int socket, std::span<const char> data) const
{
    // Short waits let the loop look at is_cancelled() four times a second. Only waits in a row add
    // up, since any progress sets waited_ms back to 0: 240 of them make the 60 seconds.
    tfSetSockOpt(socket, TM_SO_SNDTIMEO, cancel_check_ms);
    std::uint32_t waited_ms = 0;
    while (!data.empty() && !is_cancelled() && waited_ms < ftp_stall_timeout_ms) {
        int sent = tfSend(socket, data.data(), static_cast<int>(data.size()));
        if (sent > 0) {
            data = data.subspan(static_cast<std::size_t>(sent));
            waited_ms = 0;
        } else if (tfGetSocketError(socket) == TM_EWOULDBLOCK) {
            waited_ms += cancel_check_ms;
        } else {
            return false;
        }
    }
    return data.empty();
}

bool ftp_session::end_data(int socket) const
{
    tfShutdown(socket, TM_SHUT_WR);
    // Bytes already in received_ no longer make control_ readable, so tfSelect() wouldn't report
    // them.
    bool has_ended = !received_.empty();  // the answer came with the one before
    for (std::uint32_t waited_ms = 0;
         !has_ended && waited_ms < ftp_reading_timeout_ms && !is_cancelled();
         waited_ms += cancel_check_ms) {
        // Either sign will do: the server closes the data connection, or its reply arrives.
        tm_fd_set readable;
        readable.set(static_cast<std::size_t>(socket)).set(static_cast<std::size_t>(control_));
        has_ended = tfSelect(&readable, nullptr, cancel_check_ms) != 0;
    }
    return has_ended;
}

void ftp_session::take_back(const std::string &name)
{
    const bool is_refused = result_ != 0;  // else the reply to the upload is still to come
    note_result(FTP_FAILED);               // so ask() would do nothing now
    // After a broken-off upload, the server's reply to STOR must be read first, or it would be
    // taken for the one to DELE.
    if ((is_refused || read_reply() == 0) && send("DELE", name) == 0)
        read_reply();
}

int ftp_session::send(const char *command, const std::string &argument)
{
    // A line end would begin another command.
    if (argument.find_first_of("\r\n") != std::string::npos)
        return FTP_FAILED;
    std::string line = command + (argument.empty() ? "" : " " + argument) + "\r\n";
    bool is_secret = command == std::string_view{"PASS"};
    FTP_LOG(LOG_INFO, "Command:%s\n", is_secret ? command : line.c_str());
    auto length = static_cast<int>(line.size());
    return tfSend(control_, line.data(), length) == length ? 0 : FTP_FAILED;
}

// A reply may have several lines, such as "220-Welcome" and "220 to this server". The last one has
// a blank behind the code.
int ftp_session::read_reply()
{
    // One deadline covers all lines of the reply, so a server that keeps sending "220-" lines
    // can't prolong the wait.
    std::uint32_t deadline = tx_time_get() + ftp_timeout_ms / TX_MSEC_PER_TICK;
    code_ = 0;
    int result = read_line(deadline);
    if (result == 0 && line_.size() > code_length && line_[code_length] == '-') {
        const std::string last_line_start = line_.substr(0, code_length) + " ";
        while (result == 0 && !line_.starts_with(last_line_start))
            result = read_line(deadline);
    }
    if (result == 0)
        code_ = std::atoi(line_.c_str());
    return result;
}

int ftp_session::read_line(std::uint32_t deadline)
{
    std::size_t end;
    while ((end = received_.find('\n')) == std::string::npos) {
        // The signed difference stays right when the tick counter wraps round.
        auto ticks_left = static_cast<std::int32_t>(deadline - tx_time_get());
        // Without a line end, received_ can't grow beyond 2046 + 512 bytes.
        if (ticks_left <= 0 || received_.size() > longest_line)
            return FTP_FAILED;
        tfSetSockOpt(control_, TM_SO_RCVTIMEO, ticks_left * static_cast<int>(TX_MSEC_PER_TICK));
        char piece[512];
        int length = tfRecv(control_, piece, sizeof piece);
        if (length <= 0)
            return length < 0 && tfGetSocketError(control_) == TM_EWOULDBLOCK ? FTP_FAILED
                                                                              : FTP_CLOSED;
        received_.append(piece, static_cast<std::size_t>(length));
    }
    line_ = received_.substr(0, end);
    // What follows the line stays for the next call.
    received_.erase(0, end + 1);
    if (line_.ends_with('\r'))
        line_.pop_back();
    FTP_LOG(LOG_INFO, "Response:%s\n", line_.c_str());
    return 0;
}

void ftp_session::note_result(int result)
{
    if (result_ == 0)
        result_ = result;
}
