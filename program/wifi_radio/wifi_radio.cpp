// wifi_radio.cpp: the program wifi-radio. It puts the simulated radio of this Linux kernel
// (mac80211_hwsim) into a printer's air.
//
//     modprobe mac80211_hwsim radios=1 && wifi-radio 127.0.0.1 PORT
//
// Needs root. It registers as the radio's medium, so it gets every frame that the radio sends, says
// whether that was acknowledged, and hands it what it hears. PORT is "air" in the printer's file
// "ports". There, each frame comes behind its length and its frequency in MHz: 16 bits each, the
// least significant byte first.
#include <arpa/inet.h>
#include <linux/genetlink.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <map>
#include <set>
#include <span>
#include <vector>

namespace {

using bytes = std::vector<std::uint8_t>;
using byte_view = std::span<const std::uint8_t>;
using mac_address = std::array<std::uint8_t, 6>;

// The kernel's interface "MAC80211_HWSIM", which has no public header.
enum command : std::uint8_t { register_medium = 1, frame_passes = 2, frame_was_sent = 3 };
enum attribute : std::uint16_t {
    receiver = 1,
    transmitter,
    frame,
    flags,
    receive_rate,
    signal_strength,
    transmit_rates,
    cookie,
    frequency = 19
};
constexpr std::uint32_t acknowledged = 1 << 2;  // a bit of `flags`
constexpr std::uint32_t usual_signal = -45;     // in dBm

// What comes before each frame on the printer's port.
struct air_header {
    std::uint16_t size, frequency;
};

// Where an 802.11 frame has its addresses.
constexpr std::size_t receiver_offset = 4, transmitter_offset = 10, shortest_with_transmitter = 16;
// The kernel drops shorter frames, such as a dozing station's polls.
constexpr std::size_t shortest_for_radio = 24;

mac_address mac_at(byte_view sent, std::size_t offset)
{
    mac_address address;
    std::memcpy(address.data(), &sent[offset], address.size());
    return address;
}

// A request to the kernel: netlink header, generic header and attributes.
class message {
public:
    message(std::uint16_t family, std::uint8_t command)
    {
        append(nlmsghdr{.nlmsg_type = family, .nlmsg_flags = NLM_F_REQUEST});
        append(genlmsghdr{.cmd = command, .version = 1});
    }
    message &add(std::uint16_t type, byte_view value)
    {
        append(nlattr{static_cast<std::uint16_t>(sizeof(nlattr) + value.size()), type});
        data_.insert(data_.end(), value.begin(), value.end());
        data_.resize(NLA_ALIGN(data_.size()));
        return *this;
    }
    message &add(std::uint16_t type, std::uint32_t value)
    {
        return add(type, byte_view{reinterpret_cast<const std::uint8_t *>(&value), sizeof value});
    }
    void send_to(int netlink)
    {
        reinterpret_cast<nlmsghdr *>(data_.data())->nlmsg_len = data_.size();
        send(netlink, data_.data(), data_.size(), 0);
    }

private:
    template <typename Part>
    void append(const Part &part)
    {
        auto start = reinterpret_cast<const std::uint8_t *>(&part);
        data_.insert(data_.end(), start, start + sizeof part);
    }

    bytes data_;
};

using attributes = std::map<unsigned, byte_view>;

// The views lie in the received message.
attributes read_attributes(const nlmsghdr *received)
{
    attributes found;
    auto at = reinterpret_cast<const std::uint8_t *>(received);
    byte_view rest{at + NLMSG_HDRLEN + GENL_HDRLEN, at + received->nlmsg_len};
    while (rest.size() >= sizeof(nlattr)) {
        nlattr head;
        std::memcpy(&head, rest.data(), sizeof head);
        if (head.nla_len < sizeof head || head.nla_len > rest.size())
            break;
        found[head.nla_type & NLA_TYPE_MASK] =
            rest.subspan(sizeof head, head.nla_len - sizeof head);
        rest = rest.subspan(std::min<std::size_t>(NLA_ALIGN(head.nla_len), rest.size()));
    }
    return found;
}

// Returns 0 when there is no such attribute.
std::uint32_t number(const attributes &all, unsigned type)
{
    std::uint32_t value = 0;
    if (auto found = all.find(type); found != all.end())
        std::memcpy(&value, found->second.data(), std::min(found->second.size(), sizeof value));
    return value;
}

[[noreturn]] void give_up(const char *why)
{
    std::perror(why);
    std::exit(1);
}

// Passes frames on between the kernel's radios and the printer's air, a TCP connection.
class relay {
public:
    relay(int netlink, std::uint16_t family, int air)
        : netlink_{netlink}, family_{family}, air_{air}
    {
    }

    void take_from_radio(const nlmsghdr *received)
    {
        if (received->nlmsg_type != family_)
            return;  // a complaint: the radio listens on another channel just now
        attributes sent = read_attributes(received);
        byte_view mpdu = sent[frame];
        if (mpdu.size() < transmitter_offset || sent[transmitter].size() != sizeof(mac_address))
            return;
        radios_.insert(mac_at(sent[transmitter], 0));
        bool is_acknowledged = air_stations_.contains(mac_at(mpdu, receiver_offset));
        if (sent.contains(cookie))
            message{family_, frame_was_sent}
                .add(transmitter, sent[transmitter])
                .add(flags, number(sent, flags) | (is_acknowledged ? acknowledged : 0))
                .add(signal_strength, usual_signal)
                .add(transmit_rates, sent[transmit_rates])
                .add(cookie, sent[cookie])
                .send_to(netlink_);
        air_header head{.size = static_cast<std::uint16_t>(mpdu.size()),
                        .frequency = static_cast<std::uint16_t>(number(sent, frequency))};
        bytes outgoing(sizeof head);
        std::memcpy(outgoing.data(), &head, sizeof head);
        outgoing.insert(outgoing.end(), mpdu.begin(), mpdu.end());
        if (write(air_, outgoing.data(), outgoing.size()) < 0)
            give_up("the printer's air");
    }

    void take_from_air(byte_view arrived)
    {
        rest_.insert(rest_.end(), arrived.begin(), arrived.end());
        std::size_t used = 0;
        while (rest_.size() - used >= sizeof(air_header)) {
            air_header head;
            std::memcpy(&head, &rest_[used], sizeof head);
            if (rest_.size() - used < sizeof head + head.size)
                break;
            pass_to_radios(byte_view{rest_}.subspan(used + sizeof head, head.size), head.frequency);
            used += sizeof head + head.size;
        }
        rest_.erase(rest_.begin(), rest_.begin() + used);
    }

private:
    void pass_to_radios(byte_view mpdu, std::uint16_t at_frequency)
    {
        if (mpdu.size() >= shortest_with_transmitter)
            air_stations_.insert(mac_at(mpdu, transmitter_offset));
        bytes padded{mpdu.begin(), mpdu.end()};
        padded.resize(std::max(padded.size(), shortest_for_radio));
        for (const mac_address &radio : radios_)
            message{family_, frame_passes}
                .add(receiver, radio)
                .add(frame, padded)
                .add(receive_rate, 0)
                .add(signal_strength, usual_signal)
                .add(frequency, at_frequency)
                .send_to(netlink_);
    }

    int netlink_;
    std::uint16_t family_;
    int air_;
    bytes rest_;  // a frame of which only the beginning has come
    // Those that have sent in the printer's air. They acknowledge what is sent to them.
    std::set<mac_address> air_stations_;
    // The kernel's radios that have sent, and its first one, which may listen before it sends.
    std::set<mac_address> radios_{{0x42, 0, 0, 0, 0, 0}};
};

}  // namespace

int main(int count, char **arguments)
{
    if (count != 3) {
        std::fprintf(stderr, "usage: wifi-radio HOST PORT\n");
        return 2;
    }
    alignas(nlmsghdr) static std::uint8_t buffer[1 << 16];
    int netlink = socket(AF_NETLINK, SOCK_RAW, NETLINK_GENERIC);
    int room = 8 << 20, yes = 1;
    setsockopt(netlink, SOL_SOCKET, SO_RCVBUFFORCE, &room, sizeof room);
    constexpr char name[] = "MAC80211_HWSIM";
    message{GENL_ID_CTRL, CTRL_CMD_GETFAMILY}
        .add(CTRL_ATTR_FAMILY_NAME,
             byte_view{reinterpret_cast<const std::uint8_t *>(name), sizeof name})
        .send_to(netlink);
    recv(netlink, buffer, sizeof buffer, 0);
    auto answer = reinterpret_cast<const nlmsghdr *>(buffer);
    if (answer->nlmsg_type == NLMSG_ERROR)
        give_up("no simulated radio: modprobe mac80211_hwsim radios=1");
    auto family = static_cast<std::uint16_t>(number(read_attributes(answer), CTRL_ATTR_FAMILY_ID));
    message{family, register_medium}.send_to(netlink);

    sockaddr_in printer{.sin_family = AF_INET,
                        .sin_port = htons(static_cast<std::uint16_t>(std::atoi(arguments[2]))),
                        .sin_addr = {inet_addr(arguments[1])}};
    int air = socket(AF_INET, SOCK_STREAM, 0);
    if (connect(air, reinterpret_cast<sockaddr *>(&printer), sizeof printer) != 0)
        give_up("the printer's air");
    setsockopt(air, IPPROTO_TCP, TCP_NODELAY, &yes, sizeof yes);

    relay between{netlink, family, air};
    pollfd sources[] = {{.fd = netlink, .events = POLLIN}, {.fd = air, .events = POLLIN}};
    while (poll(sources, 2, -1) > 0) {
        if (sources[0].revents) {
            auto left = static_cast<unsigned>(
                std::max<ssize_t>(recv(netlink, buffer, sizeof buffer, 0), 0));
            for (auto each = reinterpret_cast<const nlmsghdr *>(buffer); NLMSG_OK(each, left);
                 each = NLMSG_NEXT(each, left))
                between.take_from_radio(each);
        }
        if (sources[1].revents) {
            ssize_t size = read(air, buffer, sizeof buffer);
            if (size <= 0)
                return 0;
            between.take_from_air({buffer, static_cast<std::size_t>(size)});
        }
    }
}
