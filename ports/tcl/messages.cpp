/*
 * Packs messages into bytes and moves them over a stream socket within a time budget. tcl_send()
 * writes a total length and then the kind and words; tcl_receive() reads the length first, to know
 * how much to wait for. Both go through move_all(), which polls before each transfer and takes the
 * waiting time off the caller's patience. After a failure part of a message may have passed, so
 * the socket can't be used for further messages.
 */
#include "ports/tcl/messages.h"

#include <algorithm>
#include <cerrno>
#include <cstdint>
#include <cstring>

#include <poll.h>
#include <sys/socket.h>

namespace {

using std::chrono::duration_cast;
using std::chrono::microseconds;
using std::chrono::milliseconds;
using std::chrono::steady_clock;

// A message is the length of all that follows, the kind, and each word after its length.
using length = std::uint32_t;

// The leading total isn't counted. An eval of "pwd" has 1 + 4 + 3 = 8, and 12 bytes travel.
std::size_t packed_size(const tcl_message &message)
{
    std::size_t size = 1;
    for (const auto &word : message.words)
        size += sizeof(length) + word.size();
    return size;
}

void append_length(std::string &packed, std::size_t size)
{
    // The bytes stay in the machine's own order, as both processes run on the same computer.
    auto value = static_cast<length>(size);
    packed.append(reinterpret_cast<const char *>(&value), sizeof(value));
}

// Cuts a length off the front of `packed`; false when it says more than there is.
bool take_length(std::string_view &packed, length &size)
{
    if (packed.size() < sizeof(size))
        return false;
    std::memcpy(&size, packed.data(), sizeof(size));
    packed.remove_prefix(sizeof(size));
    // With 3 bytes left after it, a length of 5 is refused, so unpack() never cuts past the end.
    return size <= packed.size();
}

// Needs at least one byte, for the kind, which tcl_receive() ensures. Neither the kind's value nor
// the number of words is checked here.
bool unpack(std::string_view packed, tcl_message &message)
{
    message.kind = static_cast<tcl_message_kind>(packed.front());
    message.words.clear();
    packed.remove_prefix(1);
    while (!packed.empty()) {
        length size;
        if (!take_length(packed, size))
            return false;
        message.words.emplace_back(packed.substr(0, size));
        packed.remove_prefix(size);
    }
    return true;
}

bool wait_for(int socket, short event, microseconds &patience)
{
    pollfd polled{.fd = socket, .events = event, .revents = 0};
    int ready;
    do {
        auto start = steady_clock::now();
        bool endless = patience == tcl_endless_patience;
        // Rounding up matters: 300 microseconds would become a timeout of 0, and poll would return
        // with patience left. With 1 millisecond the wait outlasts the patience, which then ends
        // at zero. A timeout of -1 waits without end.
        auto timeout = endless ? -1 : std::chrono::ceil<milliseconds>(patience).count();
        ready = poll(&polled, 1, static_cast<int>(timeout));
        if (!endless)
            patience -=
                std::min(patience, duration_cast<microseconds>(steady_clock::now() - start));
    } while (ready < 0 && errno == EINTR);
    return ready > 0;
}

// Moves `size` bytes with recv() or send().
template <typename Byte, typename Move>
bool move_all(int socket, short event, Move move, Byte *data, std::size_t size,
              microseconds &patience)
{
    while (size > 0) {
        if (!wait_for(socket, event, patience))
            return false;
        // MSG_DONTWAIT keeps the waiting in poll, where it is timed, and a partial transfer just
        // goes round again. MSG_NOSIGNAL turns a send to a closed socket into an error instead of
        // a SIGPIPE.
        ssize_t moved = move(socket, data, size, MSG_NOSIGNAL | MSG_DONTWAIT);
        if (moved <= 0)
            return false;
        data += moved;
        size -= static_cast<std::size_t>(moved);
    }
    return true;
}

}  // namespace

bool tcl_message_fits(const tcl_message &message)
{
    return packed_size(message) <= tcl_message_limit;
}

bool tcl_send(int socket, const tcl_message &message, microseconds &patience)
{
    // Refused before any byte is sent, so the stream stays in step.
    if (!tcl_message_fits(message))
        return false;
    std::string packed;
    append_length(packed, packed_size(message));
    packed += static_cast<char>(message.kind);
    for (const auto &word : message.words) {
        append_length(packed, word.size());
        packed += word;
    }
    return move_all(socket, POLLOUT, send, packed.data(), packed.size(), patience);
}

bool tcl_receive(int socket, tcl_message &message, microseconds &patience)
{
    length size;
    // The size is checked before the buffer is made, so a garbled length can't demand more than
    // the limit.
    if (!move_all(socket, POLLIN, recv, reinterpret_cast<char *>(&size), sizeof(size), patience) ||
        size == 0 || size > tcl_message_limit)
        return false;
    std::string packed(size, '\0');
    return move_all(socket, POLLIN, recv, packed.data(), size, patience) && unpack(packed, message);
}
