// resolver.cpp: asks DNS servers over UDP. The C library encodes and parses the names.
#include "kits/tcpip/resolver.h"

#include <algorithm>
#include <functional>
#include <resolv.h>
#include <strings.h>
#include <vector>

#include "common/base/bytes/byte_writer.h"
#include "kits/kernel/kernel.h"
#include "kits/tcpip/sockets.h"
#include "kits/tcpip/stack/stack.h"

namespace {

constexpr std::uint16_t recursion_desired = 0x0100;
constexpr std::uint32_t waits_s[] = {2, 4, 8};  // for each server, in three rounds
constexpr std::uint32_t cancel_check_ticks = TX_TICKS_PER_SECOND / 4;
constexpr int dns_error_base = TM_DNS_EFORMAT - ns_r_formerr;

std::array<std::uint32_t, 2> servers;

struct question {
    std::string name;
    ns_type type;
    // Takes a record of that type. Returns false when it is malformed.
    std::function<bool(const ns_msg &, const ns_rr &)> take;
    const std::atomic<bool> *is_cancelled = nullptr;
    std::uint32_t limit_ticks = TX_WAIT_FOREVER;
    std::uint32_t start = tx_time_get();
    std::uint16_t id = static_cast<std::uint16_t>(tcpip::random_word());
};

bool is_given_up(const question &asked)
{
    return (asked.is_cancelled && *asked.is_cancelled) ||
           tx_time_get() - asked.start >= asked.limit_ticks;
}

// Empty for a bad name.
std::vector<std::uint8_t> write_query(const question &asked)
{
    std::uint8_t name[NS_MAXCDNAME];
    int name_size = dn_comp(asked.name.c_str(), name, sizeof name, nullptr, nullptr);
    if (name_size <= 1)
        return {};
    std::vector<std::uint8_t> query(NS_HFIXEDSZ + name_size + NS_QFIXEDSZ);
    byte_writer out{query};
    out.be16(asked.id);
    out.be16(recursion_desired);
    out.be16(1);  // questions
    out.fill(6);  // three counts of records: none
    out.bytes({name, static_cast<std::size_t>(name_size)});
    out.be16(asked.type);
    out.be16(ns_c_in);
    return query;
}

bool answers(ns_msg &message, const question &asked)
{
    if (ns_msg_id(message) != asked.id || !ns_msg_getflag(message, ns_f_qr))
        return false;
    // A server that reports an error need not repeat the question.
    ns_rr repeated;
    if (ns_parserr(&message, ns_s_qd, 0, &repeated) != 0)
        return ns_msg_getflag(message, ns_f_rcode) != ns_r_noerror;
    return repeated.type == asked.type && strcasecmp(repeated.name, asked.name.c_str()) == 0;
}

// The look-up's result, or nothing when the datagram is no answer to it.
std::optional<int> read_answer(byte_span datagram, const question &asked)
{
    ns_msg message;
    if (ns_initparse(datagram.data(), static_cast<int>(datagram.size()), &message) != 0 ||
        !answers(message, asked))
        return std::nullopt;
    if (int code = ns_msg_getflag(message, ns_f_rcode); code != ns_r_noerror)
        return dns_error_base + code;
    // Aliases come first, and the server has followed them.
    ns_rr record;
    for (int index = 0; ns_parserr(&message, ns_s_an, index, &record) == 0; ++index) {
        if (record.type == asked.type && record.rr_class == ns_c_in && asked.take(message, record))
            return TM_ENOERROR;
    }
    return TM_DNS_ENAME;
}

std::optional<int> await_answer(int socket, const question &asked, std::uint32_t ticks)
{
    std::uint32_t start = tx_time_get();
    for (std::uint32_t waited = 0; waited < ticks && !is_given_up(asked);
         waited = tx_time_get() - start) {
        std::uint32_t slice = std::min(ticks - waited, cancel_check_ticks);
        tfSetSockOpt(socket, TM_SO_RCVTIMEO, static_cast<int>(slice * TX_MSEC_PER_TICK));
        std::uint8_t datagram[NS_PACKETSZ];
        int length = tfRecv(socket, datagram, sizeof datagram);
        if (length < 0 && tfGetSocketError(socket) == TM_EWOULDBLOCK)
            continue;
        if (length < 0)
            break;
        if (auto result = read_answer({datagram, static_cast<std::size_t>(length)}, asked))
            return result;
    }
    return std::nullopt;
}

// A socket for each server, so that an answer which comes while the other one is asked isn't lost.
class server_sockets {
public:
    server_sockets()
    {
        for (std::uint32_t server : servers) {
            if (server == 0)
                continue;
            sockets_.push_back(tfSocket(TM_AF_INET, TM_SOCK_DGRAM));
            tfConnect(sockets_.back(), {.ipv4 = server, .port = NS_DEFAULTPORT});
        }
    }
    ~server_sockets() { std::ranges::for_each(sockets_, tfClose); }
    server_sockets(const server_sockets &) = delete;

    auto begin() const { return sockets_.begin(); }
    auto end() const { return sockets_.end(); }

private:
    std::vector<int> sockets_;
};

int look_up(const question &asked)
{
    std::vector<std::uint8_t> query = write_query(asked);
    if (query.empty())
        return TM_EINVAL;
    int failure = TM_ENETUNREACH;
    const server_sockets sockets;
    for (std::uint32_t seconds : waits_s) {
        for (int socket : sockets) {
            if (is_given_up(asked))
                return TM_ETIMEDOUT;
            if (tfSend(socket, query.data(), static_cast<int>(query.size())) < 0)
                continue;
            failure = TM_ETIMEDOUT;
            if (auto result = await_answer(socket, asked, seconds * TX_TICKS_PER_SECOND))
                return *result;
        }
    }
    return failure;
}

}  // namespace

int tfDnsInit()
{
    servers = {};
    return TM_ENOERROR;
}

int tfDnsSetServer(std::uint32_t address, unsigned slot)
{
    if (slot >= servers.size())
        return TM_EINVAL;
    servers[slot] = address;
    return TM_ENOERROR;
}

int tfDnsGetHostByName(const char *name, std::uint32_t *address,
                       const std::atomic<bool> *is_cancelled, std::uint32_t timeout_ms)
{
    std::string_view relative = name;
    if (relative.ends_with('.'))
        relative.remove_suffix(1);
    auto take_address = [&](const ns_msg &, const ns_rr &record) {
        if (record.rdlength != sizeof *address)
            return false;
        const unsigned char *bytes = record.rdata;
        *address = tm_ipv4(bytes[0], bytes[1], bytes[2], bytes[3]);
        return true;
    };
    return look_up({.name = std::string{relative},
                    .type = ns_t_a,
                    .take = take_address,
                    .is_cancelled = is_cancelled,
                    .limit_ticks = timeout_ms / TX_MSEC_PER_TICK});
}

int tfDnsGetHostByAddr(std::uint32_t address, std::string *name)
{
    std::string reversed = inet_addr_to_text(__builtin_bswap32(address)) + ".in-addr.arpa";
    auto take_name = [&](const ns_msg &message, const ns_rr &record) {
        char text[NS_MAXDNAME];
        if (dn_expand(ns_msg_base(message), ns_msg_end(message), record.rdata, text, sizeof text) <
            0)
            return false;
        *name = text;
        return true;
    };
    return look_up({.name = reversed, .type = ns_t_ptr, .take = take_name});
}
