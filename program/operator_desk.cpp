// On the socket, the caller sends one order as one packet. The answer is one packet too: '0' for
// done or '1' for refused, then the text.
#include "program/operator_desk.h"

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <fcntl.h>
#include <filesystem>
#include <future>
#include <iomanip>
#include <iterator>
#include <poll.h>
#include <span>
#include <sstream>
#include <sys/socket.h>
#include <sys/un.h>
#include <thread>
#include <unistd.h>

#include "machine/core/core.h"
#include "ports/relay/local_client.h"
#include "program/kept_files.h"
#include "program/local_port.h"

namespace {

using answer = machine::printer_operator::answer;

constexpr char socket_name[] = "operator";
constexpr int repeat_period_ms = 10;
constexpr std::chrono::seconds longest_silence{10};
constexpr int no_caller = -1;
constexpr int no_printer_status = 2;

machine::printer_operator *the_operator;

class descriptor {
public:
    explicit descriptor(int number) : number_{number} {}
    ~descriptor() { close(number_); }
    descriptor(const descriptor &) = delete;
    descriptor &operator=(const descriptor &) = delete;

    operator int() const { return number_; }

private:
    int number_;
};

// Binds or connects the socket, as `how` says. The way through /proc fits a socket's address
// however long the path is.
bool attach(int socket, const std::string &state_folder,
            int (*how)(int, const sockaddr *, socklen_t))
{
    descriptor folder{open(state_folder.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC)};
    if (folder < 0)
        return false;
    sockaddr_un address{.sun_family = AF_UNIX};
    std::snprintf(address.sun_path, sizeof address.sun_path, "/proc/self/fd/%d/%s", int{folder},
                  socket_name);
    return how(socket, reinterpret_cast<sockaddr *>(&address), sizeof address) == 0;
}

int make_socket()
{
    return socket(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC, 0);
}

// Empty when the other side has gone, or is silent for too long.
std::string receive_packet(int socket)
{
    ssize_t length = recv(socket, nullptr, 0, MSG_PEEK | MSG_TRUNC);
    if (length <= 0)
        return {};
    std::string packet(length, '\0');
    length = recv(socket, packet.data(), packet.size(), 0);
    packet.resize(length > 0 ? length : 0);
    return packet;
}

void send_packet(int socket, const std::string &packet)
{
    send(socket, packet.data(), packet.size(), MSG_NOSIGNAL);
}

// Runs the function in the core's host thread, and returns its result.
template <typename Function>
auto on_the_board(Function function)
{
    auto task = std::make_shared<std::packaged_task<decltype(function())()>>(std::move(function));
    auto result = task->get_future();
    machine::post([task] { (*task)(); });
    return result.get();
}

// Returns when the order is over, or the caller has hung up.
answer carry_out(const std::string &order, int caller)
{
    answer given = on_the_board([&] { return the_operator->carry_out(order); });
    pollfd hang_up{.fd = caller};
    while (!on_the_board(given.is_over) && poll(&hang_up, 1, repeat_period_ms) <= 0)
        continue;
    if (std::string complaint = on_the_board(given.complaint); !complaint.empty())
        return {answer::refused, complaint};
    given.text += on_the_board(given.sight);
    return given;
}

// Returns the name itself when it has no whole path: an empty one, or one in a folder that was
// removed.
std::string whole_path(const std::string &name)
{
    std::error_code failure;
    std::filesystem::path whole = std::filesystem::absolute(name, failure);
    return failure ? name : whole.string();
}

// The printer may run in another folder, so the names of documents become whole paths.
std::string with_whole_paths(const std::string &order)
{
    std::vector<std::string> words = machine::split_order(order);
    constexpr std::string_view takes_files[] = {"glass", "feeder", "panel"};
    if (words.empty() || std::ranges::find(takes_files, words[0]) == std::end(takes_files))
        return order;
    // The other words are names of files.
    auto is_keyword = [](const std::string &word) { return word == "empty" || word == "braille"; };
    std::ostringstream text;
    text << words[0];
    for (const std::string &word : std::span{words}.subspan(1))
        text << ' ' << std::quoted(is_keyword(word) ? word : whole_path(word));
    return text.str();
}

void serve_caller(int socket)
{
    descriptor caller{socket};
    local_client_limit_silence(caller, longest_silence);
    std::string order = receive_packet(caller);
    if (order.empty())
        return;
    answer given = carry_out(order, caller);
    send_packet(caller, (given.result == answer::done ? "0" : "1") + given.text);
}

void accept_callers(int listener)
{
    for (;;) {
        int caller = accept4(listener, nullptr, nullptr, SOCK_CLOEXEC);
        if (caller < 0)
            poll(nullptr, 0, repeat_period_ms);  // out of descriptors, perhaps
        else if (local_client_is_trusted(caller))
            std::thread{serve_caller, caller}.detach();
        else
            close(caller);
    }
}

}  // namespace

void operator_desk_open(machine::printer_operator &person, const std::string &state_folder)
{
    the_operator = &person;
    int listener = kept_file(socket_name, [&] {
        // This printer holds the folder's lock, so a socket that is there is a dead one.
        unlink((state_folder + "/" + socket_name).c_str());
        int made = make_socket();
        return attach(made, state_folder, bind) && listen(made, SOMAXCONN) == 0 ? made : -1;
    });
    if (listener >= 0)
        std::thread{accept_callers, listener}.detach();
    else
        std::fprintf(stderr, "printer: --do won't work on \"%s\": %s\n", state_folder.c_str(),
                     std::strerror(errno));
}

answer operator_desk_carry_out(const std::string &order)
{
    return carry_out(order, no_caller);
}

std::optional<answer> operator_desk_send(const std::string &state_folder, const std::string &order)
{
    descriptor printer{make_socket()};
    std::string reply;
    if (attach(printer, state_folder, connect)) {
        send_packet(printer, with_whole_paths(order) + "\n");  // an empty packet would be none
        reply = receive_packet(printer);
    }
    if (reply.empty())
        return std::nullopt;
    return answer{reply[0] == '0' ? answer::done : answer::refused, reply.substr(1)};
}

int operator_desk_explain_silence(const std::string &state_folder)
{
    descriptor printer{make_socket()};
    bool is_forbidden = !attach(printer, state_folder, connect) && errno == EACCES;
    std::fprintf(stderr,
                 is_forbidden ? "printer: the printer on the folder \"%s\" is another user's\n"
                              : "printer: no printer answers on the folder \"%s\"\n",
                 state_folder.c_str());
    return no_printer_status;
}

int operator_desk_send_and_print(const std::string &state_folder, const std::string &order)
{
    std::optional<answer> given = operator_desk_send(state_folder, order);
    if (!given)
        return operator_desk_explain_silence(state_folder);
    bool is_done = given->result == answer::done;
    std::fputs(given->text.c_str(), is_done ? stdout : stderr);
    return is_done ? 0 : 1;
}
