// ftp.h: stores files on an FTP server, in passive mode.
//
// All calls wait for the network. They fail when the server is silent for five seconds. While a
// file is under way, the server may take no data for a minute. Once all has been sent, it may read
// for five minutes more.
#pragma once

#include <atomic>
#include <cstdint>
#include <string>

struct ftp_destination {
    // "files.example.com/scans": a name or a dotted address, and from the first "/" on the folder,
    // which is created if it doesn't exist. Without a folder, it is `product.scan_folder`.
    std::string server;
    std::uint16_t port = 21;
    std::string login, password;
};

// What ftp_put_file() returns beside 0.
enum ftp_result : int {
    FTP_REFUSED = 1,  // by the server: the folder or the file
    FTP_LOGIN_REFUSED = 2,
    FTP_FAILED = -1,  // no such server, no answer in time, a line end in a name, or a bad file
    FTP_CLOSED = -2,  // the server has closed the connection
    FTP_NO_DATA_CONNECTION = -3,
};

// Whether a login is given and the server can be reached; nobody logs in. `is_cancelled` is as
// below.
bool ftp_connect_test(const ftp_destination &destination,
                      const std::atomic<bool> *is_cancelled = nullptr);

// Stores a local file under that name, or under another such as "page1-48213.jpg" when the server
// has a file of that name or refuses it. Returns 0 when the server has got all of it. Each file has
// a session of its own, so callers may take their time between two.
//
// Once `is_cancelled` is true, the upload fails: it is broken off, and the server deletes what it
// has got. It may be null.
int ftp_put_file(const ftp_destination &destination, const char *path, const std::string &name,
                 const std::atomic<bool> *is_cancelled = nullptr);
