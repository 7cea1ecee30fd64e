/*
 * Parses and builds 802.11 frames, and carries Ethernet frames across in both directions. Where
 * header_size() gives 0 there is no whole header to work with, so the readers ask it before they
 * index into a frame. write_data() builds on write_header(), and read_data() goes back through
 * read_header() and then ethernet_of(), or split_amsdu() for aggregates. For management frames,
 * elements_of() finds where the elements begin and the finders walk them. Nothing is kept between
 * calls, and returned views point into the caller's bytes.
 */
#include "machine/radio/frames.h"

#include <algorithm>

#include "common/base/bytes/byte_reader.h"

namespace machine {
namespace {

constexpr std::size_t shortest_header = 24;
constexpr std::size_t sequence_offset = 22;
constexpr std::uint8_t type_mask = 0x0C;
constexpr std::uint8_t type_management = 0x00;
constexpr std::uint8_t type_control = 0x04;
constexpr std::uint8_t type_data = 0x08;
// Means this in data frames only: null (0x48) has the bit, but so has a probe request (0x40). The
// same goes for the QoS bit, which a beacon (0x80) has, too.
constexpr std::uint8_t subtype_no_data = 0x40;
constexpr std::uint8_t subtype_qos = 0x80;
constexpr std::uint8_t qos_tid_mask = 0x0F;
constexpr std::uint8_t qos_is_amsdu = 0x80;
constexpr std::uint8_t both_ways = flag_to_network | flag_from_network;

// The sizes of what stands between the header and the first element.
constexpr struct {
    frame_kind kind;
    std::size_t fixed_fields;
} element_places[] = {
    {frame_kind::association_request, 4},
    {frame_kind::association_response, 6},
    {frame_kind::reassociation_request, 10},
    {frame_kind::reassociation_response, 6},
    {frame_kind::probe_request, 0},
    {frame_kind::probe_response, 12},
    {frame_kind::beacon, 12},
    {frame_kind::authentication, 6},
};

std::uint8_t type_of(frame_view mpdu)
{
    return mpdu.empty() ? type_control : mpdu[0] & type_mask;
}

// An MSDU begins with the LLC header, except for a few old protocols that nobody needs here.
std::optional<frame> ethernet_of(const mac_address &to, const mac_address &from, frame_view msdu)
{
    // The size is asked first, as first() must not reach past the end. 8 bytes are the least: 6 of
    // LLC header and 2 of type.
    if (msdu.size() < sizeof llc_header + 2 ||
        !std::ranges::equal(msdu.first(sizeof llc_header), llc_header))
        return std::nullopt;
    frame written = copy_of(to);
    append(written, from);
    append(written, msdu.subspan(sizeof llc_header));
    return written;
}

// A single frame becomes an aggregate when somebody changes one bit of its header, which no MIC
// covers. It is told by the LLC header at its start, and dropped.
std::vector<frame> split_amsdu(frame_view body)
{
    std::vector<frame> all;
    if (body.size() >= sizeof llc_header &&
        std::ranges::equal(body.first(sizeof llc_header), llc_header))
        return all;
    for (byte_reader in{body}; in.left() >= ethernet_header_size;) {
        mac_address to = read_mac(in), from = read_mac(in);
        std::size_t size = in.be16();
        frame_view msdu = in.bytes(size);
        // A size that points past the end stops the loop, but the frames read before it are kept.
        if (in.failed())
            break;
        if (auto carried = ethernet_of(to, from, msdu))
            all.push_back(std::move(*carried));
        // All but the last are filled up to a multiple of 4 bytes.
        std::size_t beyond_multiple = (ethernet_header_size + size) % 4;
        // With 55 bytes of content, 14 + 55 = 69 is 1 beyond a multiple of 4, so 3 are skipped, or
        // fewer at the end of the body.
        if (beyond_multiple != 0)
            in.skip(std::min(in.left(), 4 - beyond_multiple));
    }
    return all;
}

}  // namespace

std::size_t header_size(frame_view mpdu)
{
    if (mpdu.size() < shortest_header || type_of(mpdu) == type_control)
        return 0;
    // Grows by 6 for a fourth address and by 2 for QoS control, so it ends as 24, 26, 30 or 32.
    // That is why the length is checked once more below.
    std::size_t size = shortest_header;
    if (is_data(mpdu)) {
        size += (mpdu[1] & both_ways) == both_ways ? mac_size : 0;
        size += mpdu[0] & subtype_qos ? 2 : 0;
    }
    return size <= mpdu.size() ? size : 0;
}

std::optional<mpdu_header> read_header(frame_view mpdu)
{
    byte_reader in{mpdu};
    mpdu_header header{.kind = static_cast<frame_kind>(in.u8()), .flags = in.u8()};
    in.skip(2);  // duration
    header.receiver = read_mac(in);
    header.transmitter = read_mac(in);
    // A PS-Poll ends after two addresses, and as a control frame it has a header_size() of 0, so
    // it must return before that check.
    if (header.kind == frame_kind::ps_poll && !in.failed())
        return header;
    std::size_t size = header_size(mpdu);
    if (size == 0)
        return std::nullopt;
    header.third = read_mac(in);
    // The low 4 bits are the fragment number, which is dropped: the bytes 0x30 0x12 are 0x1230,
    // which gives 0x123.
    header.sequence = in.le16() >> 4;
    if (is_qos(header.kind))
        header.tid = mpdu[size - 2] & qos_tid_mask;
    return header;
}

// Writes three addresses at most. Duration and fragment number become 0, and a PS-Poll ends after
// its second address, as read_header() expects.
bytes write_header(const mpdu_header &header)
{
    bytes written{static_cast<std::uint8_t>(header.kind), header.flags, 0, 0};
    append(written, header.receiver);
    append(written, header.transmitter);
    if (header.kind == frame_kind::ps_poll)
        return written;
    append(written, header.third);
    append_le16(written, header.sequence << 4);
    if (is_qos(header.kind))
        append_le16(written, header.tid);
    return written;
}

void set_sequence(bytes &mpdu, std::uint16_t sequence)
{
    if (header_size(mpdu) == 0)
        return;
    // The number straddles both bytes: 0x123 becomes 0x30 and 0x12. This also sets the fragment
    // number to 0.
    mpdu[sequence_offset] = static_cast<std::uint8_t>(sequence << 4);
    mpdu[sequence_offset + 1] = static_cast<std::uint8_t>(sequence >> 4);
}

bool is_data(frame_view mpdu)
{
    return type_of(mpdu) == type_data;
}

bool is_management(frame_view mpdu)
{
    return type_of(mpdu) == type_management;
}

bool is_qos(frame_kind kind)
{
    auto bits = static_cast<std::uint8_t>(kind);
    return (bits & type_mask) == type_data && bits & subtype_qos;
}

// The direction decides which address stands where, and read_data() undoes just that. 60 bytes of
// Ethernet become 80 with QoS: 26 of header, 6 of LLC header, and the 48 that follow the two
// addresses.
bytes write_data(frame_view ethernet, const mac_address &bssid, data_way way, bool with_qos)
{
    if (ethernet.size() < ethernet_header_size)
        return {};
    mac_address to = ethernet_destination(ethernet), from = ethernet_source(ethernet);
    mpdu_header header{.kind = with_qos ? frame_kind::qos_data : frame_kind::data,
                       .flags = static_cast<std::uint8_t>(way)};
    switch (way) {
    case data_way::to_network:
        header.receiver = bssid, header.transmitter = from, header.third = to;
        break;
    case data_way::from_network:
        header.receiver = to, header.transmitter = bssid, header.third = from;
        break;
    case data_way::ad_hoc:
        header.receiver = to, header.transmitter = from, header.third = bssid;
        break;
    }
    bytes mpdu = write_header(header);
    append(mpdu, llc_header);
    append(mpdu, ethernet.subspan(2 * mac_size));
    return mpdu;
}

std::vector<frame> read_data(frame_view mpdu)
{
    std::optional<mpdu_header> header = read_header(mpdu);
    std::size_t size = header_size(mpdu);
    // A data frame has a header here only if `size` isn't 0, so the indexing below stays inside
    // it. With more fragments to come, the body is just a part of an MSDU.
    bool is_readable = header && is_data(mpdu) && !(mpdu[0] & subtype_no_data) &&
                       !(header->flags & (flag_protected | flag_more_fragments));
    if (!is_readable)
        return {};
    if (is_qos(header->kind) && mpdu[size - 2] & qos_is_amsdu)
        return split_amsdu(mpdu.subspan(size));

    // Right as it is between two stations. To or from the network, one of the two is the access
    // point, and the third address names the real end.
    mac_address to = header->receiver, from = header->transmitter;
    switch (header->flags & both_ways) {
    case flag_to_network:
        to = header->third;
        break;
    case flag_from_network:
        from = header->third;
        break;
    case both_ways:
        return {};
    }
    std::optional<frame> carried = ethernet_of(to, from, mpdu.subspan(size));
    return carried ? std::vector<frame>{std::move(*carried)} : std::vector<frame>{};
}

frame_view elements_of(frame_view mpdu)
{
    std::size_t size = header_size(mpdu);
    for (auto [kind, fixed_fields] : element_places) {
        // `size` goes first, so that mpdu[0] isn't read in an empty frame. In a beacon, the
        // elements begin at 24 + 12 = 36.
        if (size != 0 && static_cast<std::uint8_t>(kind) == mpdu[0] &&
            size + fixed_fields <= mpdu.size())
            return mpdu.subspan(size + fixed_fields);
    }
    return {};
}

namespace {

// The first element that `fits`, which is asked with its id and body.
template <typename Test>
std::optional<frame_view> find_element_if(frame_view elements, Test fits)
{
    // Id and length take 2 bytes. An element of length 0 can be found, too: its empty body isn't
    // the same as nullopt.
    for (byte_reader in{elements}; in.left() >= 2;) {
        std::uint8_t id = in.u8();
        frame_view body = in.bytes(in.u8());
        if (!in.failed() && fits(id, body))
            return body;
    }
    return std::nullopt;
}

}  // namespace

std::optional<frame_view> find_element(frame_view elements, std::uint8_t id)
{
    return find_element_if(elements, [=](std::uint8_t each, frame_view) { return each == id; });
}

std::optional<frame_view> find_vendor_element(frame_view elements, std::uint32_t vendor)
{
    return find_element_if(elements, [=](std::uint8_t each, frame_view body) {
        return each == element_vendor && body.size() >= 4 && byte_reader{body}.be32() == vendor;
    });
}

void append_element(bytes &to, std::uint8_t id, frame_view body)
{
    to.push_back(id);
    to.push_back(static_cast<std::uint8_t>(body.size()));
    append(to, body);
}

void append_vendor_element(bytes &to, std::uint32_t vendor, frame_view rest)
{
    // The four bytes of `vendor` count in the element's length, which leaves 251 for `rest`.
    bytes body;
    append_be32(body, vendor);
    append(body, rest);
    append_element(to, element_vendor, body);
}

std::string name_in(frame_view elements)
{
    frame_view name = find_element(elements, element_name).value_or(frame_view{});
    return {name.begin(), name.end()};
}

void append_le16(bytes &to, std::size_t value)
{
    // Higher bits are cut off, which the wider versions rely on: 0x12345678 gives 78 56, and 34 12
    // after the shift.
    to.push_back(static_cast<std::uint8_t>(value));
    to.push_back(static_cast<std::uint8_t>(value >> 8));
}

void append_le32(bytes &to, std::uint32_t value)
{
    append_le16(to, value);
    append_le16(to, value >> 16);
}

void append_le64(bytes &to, std::uint64_t value)
{
    for (unsigned shift = 0; shift < 64; shift += 16)
        append_le16(to, value >> shift);
}

frame_view view_of(std::string_view text)
{
    return as_byte_span(text);
}

unsigned frequency_of(unsigned channel)
{
    // Channel 1 is at 2412 and 13 at 2472. The formula would put 14 at 2477, so it stands apart.
    return channel == 14 ? 2484 : 2407 + 5 * channel;
}

unsigned channel_of(unsigned frequency)
{
    for (unsigned channel = 1; channel <= 14; ++channel) {
        if (frequency_of(channel) == frequency)
            return channel;
    }
    return 0;
}

}  // namespace machine
