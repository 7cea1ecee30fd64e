#include "machine/radio/far_end.h"

#include "common/base/bytes/byte_reader.h"
#include "machine/radio/abilities.h"

namespace machine {
namespace {

constexpr std::size_t head_size = 4;
constexpr std::size_t longest_frame = 12'000;  // more than 802.11n allows
constexpr std::size_t most_senders = 1024;

// Weaker than the access point "home", so that of two printers whose airs are joined each stays in
// its own.
constexpr int far_signal = -55;

// Whether Wi-Fi uses the frequency at all. Only 2.4 GHz exists here, but computers also scan the
// other bands.
bool is_wifi(unsigned megahertz)
{
    return megahertz > 2400 && megahertz < 7125;
}

}  // namespace

far_end::far_end(air &around, std::function<void(bytes message)> send)
    : air_{around}, send_{std::move(send)}
{
    air_.join(*this, far_signal);
}

far_end::~far_end()
{
    air_.leave(*this);
}

bool far_end::receive(frame_view arrived)
{
    append(unread_, arrived);
    byte_reader in{unread_};
    std::size_t used = 0;
    while (in.left() >= head_size) {
        std::size_t size = in.le16();
        unsigned frequency = in.le16();
        if (size > longest_frame || !is_wifi(frequency))
            return false;
        if (in.left() < size)
            break;
        frame_view mpdu = in.bytes(size);
        if (unsigned channel = channel_of(frequency); channel != 0)
            transmit(mpdu, channel);
        used = in.position();
    }
    unread_.erase(unread_.begin(), unread_.begin() + static_cast<std::ptrdiff_t>(used));
    return true;
}

void far_end::transmit(frame_view mpdu, unsigned channel)
{
    if (std::optional<mpdu_header> header = read_header(mpdu);
        header && !is_group(header->transmitter)) {
        if (senders_.size() >= most_senders)
            senders_.clear();  // a computer takes a new address whenever it looks for networks
        senders_.insert(header->transmitter);
    }
    air_.send(*this, {copy_of(mpdu), channel, is_data(mpdu) ? data_rate : management_rate});
}

void far_end::hear(const air_frame &heard)
{
    bytes message;
    append_le16(message, heard.mpdu.size());
    append_le16(message, frequency_of(heard.channel));
    append(message, heard.mpdu);
    send_(std::move(message));
}

}  // namespace machine
