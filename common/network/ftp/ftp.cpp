#include "common/network/ftp/ftp.h"

#include <algorithm>
#include <vector>

#include "common/files/syscalls/gloss.h"
#include "common/network/ftp/ftp_session.h"
#include "common/network/sockets/tcp_connect.h"
#include "common/system/platform/product.h"
#include "kits/board/entropy.h"
#include "kits/tcpip/sockets.h"

namespace {

constexpr std::size_t piece_size = 16384;

std::string host_in(const std::string &server)
{
    return server.substr(0, server.find('/'));
}

// The folder on the server, with "/" at its end. A user's folder lies in the one where the login
// begins, so the "/" behind the host isn't part of it. (ftp_addrbook_folder_part(), which is for
// reports, keeps that.)
std::string folder_in(const std::string &server)
{
    std::size_t slash = server.find('/');
    if (slash == std::string::npos || slash + 1 == server.size())
        return product.scan_folder;
    std::string folder = server.substr(slash + 1);
    return folder.ends_with('/') ? folder : folder + "/";
}

// Returns 0, or why the printer isn't logged in.
int log_in(ftp_session &session, const ftp_destination &as)
{
    session.expect({ftp_ready});
    session.ask("USER", as.login, {ftp_wants_password, ftp_logged_in, ftp_wants_account});
    if (session.code() == ftp_wants_password || session.code() == ftp_wants_account)
        session.ask("PASS", as.password, {ftp_logged_in, ftp_not_needed, ftp_wants_account});
    if (session.code() == ftp_wants_account)
        session.ask("ACCT", "noaccount", {ftp_logged_in, ftp_not_needed});
    if (session.result() == 0) {
        FTP_LOG(LOG_INFO, "%s is logged in\n", as.login.c_str());
        return 0;
    }
    FTP_LOG(LOG_ERR, "Login failed\n");
    const bool is_final = session.code() >= 500;  // not only for now
    return session.result() == FTP_REFUSED && is_final ? FTP_LOGIN_REFUSED : session.result();
}

// Makes each level, since servers make only one at a time.
void make_folder(ftp_session &session, const std::string &folder)
{
    for (std::size_t slash = folder.find('/', 1); slash != std::string::npos;
         slash = folder.find('/', slash + 1))
        session.ask("MKD", folder.substr(0, slash + 1),
                    {ftp_folder_made, ftp_not_available, ftp_file_done});
}

// "page1.jpg" becomes "page1-48213.jpg".
std::string another_name(std::string name)
{
    const std::size_t ending = std::min(name.rfind('.'), name.size());
    return name.insert(ending, "-" + std::to_string(board_random_word() % 100'000));
}

// Has the server take a file, and returns the connection for its data. A server that has a file of
// that name would replace it or refuse the new one, so the new one gets another name, which is
// stored in `name`.
int begin_file(ftp_session &session, std::string &name)
{
    constexpr int most_tries = 2;  // before the last, whose refusal ends the session
    const std::string wanted = name;
    for (int tries = 0; tries < most_tries; ++tries) {
        const bool is_taken = session.ask("SIZE", name) == ftp_file_status;
        if (!is_taken) {
            const int data = session.open_data_connection();
            const int code = session.ask("STOR", name);
            if (code == ftp_data_is_open || code == ftp_opening_data || session.result() != 0)
                return data;
            tfClose(data);
        }
        name = another_name(wanted);
    }
    const int data = session.open_data_connection();
    session.ask("STOR", name, {ftp_data_is_open, ftp_opening_data});
    return data;
}

// Returns whether the server has read all of the file.
bool send_file(const ftp_session &session, int file, int socket)
{
    std::vector<char> piece(piece_size);
    int length, total = 0;
    while ((length = gloss_read(file, piece.data(), piece_size)) > 0) {
        if (!session.send_data(socket, {piece.data(), static_cast<std::size_t>(length)})) {
            FTP_LOG(LOG_ERR, "Can't write FTP data\n");
            return false;
        }
        total += length;
    }
    FTP_LOG(LOG_INFO, "Sent %d bytes\n", total);
    return length == 0 && session.end_data(socket);
}

void store_file(ftp_session &session, int file, std::string name)
{
    session.ask("TYPE", "I", {ftp_ok});
    const int data = begin_file(session, name);
    if (session.result() != 0) {
        tfClose(data);
        return;
    }
    const bool is_whole = send_file(session, file, data);
    if (is_whole) {
        tfClose(data);
        session.expect({ftp_data_complete, ftp_file_done});
    } else {
        tfAbort(data);
    }
    if (!is_whole || session.result() == FTP_REFUSED)
        session.take_back(name);
}

}  // namespace

bool ftp_connect_test(const ftp_destination &destination, const std::atomic<bool> *is_cancelled)
{
    bool is_reachable = !destination.login.empty() &&
                        tcp_can_connect(host_in(destination.server).c_str(), destination.port,
                                        ftp_timeout_ms, is_cancelled);
    if (!is_reachable)
        FTP_LOG(LOG_ERR, "ftp failed\n");
    return is_reachable;
}

int ftp_put_file(const ftp_destination &destination, const char *path, const std::string &name,
                 const std::atomic<bool> *is_cancelled)
{
    int file = gloss_open(path, gloss_read_only);
    if (file < 0) {
        FTP_LOG(LOG_ERR, "Can't open local file: %s\n", path);
        return FTP_FAILED;
    }
    ftp_session session{host_in(destination.server), destination.port, is_cancelled};
    int result = log_in(session, destination);
    if (result == 0) {
        const std::string folder = folder_in(destination.server);
        make_folder(session, folder);
        store_file(session, file, folder + name);
        result = session.result();
    }
    gloss_close(file);
    return result;
}
