// ftp_session.h: the dialogue with an FTP server, and its data connection in passive mode.
//
// Once something has failed, the calls that follow do nothing, and result() says what it was.
//
// The first digit of a reply's code says how the command went: 1 begun, and the server answers
// again at its end; 2 done; 3 it needs another command; 4 refused for now; 5 refused.
//
// Commands and codes are those of RFC 959, and SIZE of RFC 3659.
#pragma once

#include <cstdint>
#include <initializer_list>
#include <span>
#include <string>

#include "common/network/ftp/ftp.h"
#include "common/network/log/net_log.h"

#define FTP_LOG(level, ...) LOG_LINE(net_log_ftp, level, __VA_ARGS__)

constexpr std::uint32_t ftp_timeout_ms = 5000;  // for each connection and reply
// A server on a slow disk takes no data for a while, and its system may have taken megabytes that
// it still has to read.
constexpr std::uint32_t ftp_stall_timeout_ms = 60'000;
constexpr std::uint32_t ftp_reading_timeout_ms = 300'000;

enum ftp_code : int {
    ftp_data_is_open = 125,
    ftp_opening_data = 150,
    ftp_ok = 200,
    ftp_not_needed = 202,
    ftp_file_status = 213,
    ftp_ready = 220,
    ftp_closing = 221,
    ftp_data_complete = 226,
    ftp_passive = 227,
    ftp_logged_in = 230,
    ftp_file_done = 250,
    ftp_folder_made = 257,
    ftp_wants_password = 331,
    ftp_wants_account = 332,
    ftp_not_available = 550,  // for a new folder: it exists
};

class ftp_session {
public:
    // Gives the look-up, each connection and the data up once `is_cancelled` is true. It may be
    // null.
    ftp_session(const std::string &host, std::uint16_t port, const std::atomic<bool> *is_cancelled);
    ~ftp_session();
    ftp_session(const ftp_session &) = delete;
    ftp_session &operator=(const ftp_session &) = delete;

    // Sends the command, and returns the code of its reply, or 0 without one.
    int ask(const char *command, const std::string &argument);
    // The same, but the session fails with FTP_REFUSED if the reply has none of those codes.
    void ask(const char *command, const std::string &argument, std::initializer_list<int> expected);
    // The same for a reply that comes without another command.
    void expect(std::initializer_list<int> expected);

    // Returns a socket, or -1.
    int open_data_connection();
    // Returns whether all has gone out.
    bool send_data(int socket, std::span<const char> data) const;
    // Ends the data, and waits until the server has read them; its reply is still to be read then.
    // Returns false when that takes too long or is cancelled.
    bool end_data(int socket) const;
    // The upload of that file was broken off or refused: the server must not keep what it has got.
    void take_back(const std::string &name);

    int result() const { return result_; }
    int code() const { return code_; }  // of the last reply; 0 when there was none

private:
    bool is_cancelled() const { return is_cancelled_ && *is_cancelled_; }
    void check(std::initializer_list<int> expected);
    // These return 0 or an ftp_result.
    int send(const char *command, const std::string &argument);
    int read_reply();
    int read_line(std::uint32_t deadline);  // the tick count at which it fails
    void note_result(int result);           // the first that isn't 0 counts

    const std::atomic<bool> *const is_cancelled_;
    std::string address_;  // dotted, for both connections
    int control_ = -1;
    std::string received_;  // and not read yet
    std::string line_;
    int code_ = 0;
    int result_ = 0;
};
