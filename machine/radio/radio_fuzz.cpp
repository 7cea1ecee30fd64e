// Whatever frames a stranger sends, access points, stations and guests go on working.
//
// An input is a list of frames. Each is a whole one, or changes to one that was heard before:
//
//     0x80 and up | size (1) | frame
//     number of a frame heard | count (1) | changes: place (2), and the new byte (1)
//
// A place behind the frame's end has no byte, and gives the frame another size. In the end, the
// input is also given to a far end, as what its stream brings.
#include <algorithm>
#include <cstdio>
#include <cstdlib>

#include "common/base/bytes/byte_reader.h"
#include "machine/core/clock_control.h"
#include "machine/radio/access_point_mac.h"
#include "machine/radio/far_end.h"
#include "machine/radio/guest.h"

namespace {

using namespace machine;
using namespace std::chrono_literals;

constexpr std::uint8_t whole_frame_mark = 0x80;
constexpr unsigned most_changes = 8;
constexpr std::size_t longest_frame = 2048;
constexpr mac_address guest_mac{2, 0, 0, 0, 1, 1};
const std::string passphrase(64, '7');  // the key itself, which needs no derivation

class world {
public:
    world()
    {
        around_.observe([this](const air_frame &frame) {
            if (heard_.size() < whole_frame_mark)
                heard_.push_back(frame.mpdu);
        });
        home_.start({.name = "home",
                     .security = {.type = network_security::kind::wpa_and_wpa2,
                                  .passphrase = passphrase,
                                  .pairwise = {cipher_suite::tkip, cipher_suite::ccmp},
                                  .group = cipher_suite::tkip}});
        old_.start({.name = "old",
                    .security = {.type = network_security::kind::wep, .wep_keys = {bytes(5)}}});
    }

    void take(frame_view input)
    {
        for (byte_reader in{input}; in.left() > 0; ++frames_) {
            if (!guest_.is_connected())
                join();
            air_frame frame{.mpdu = next_mpdu(in), .channel = 6, .rate = 540, .signal = -50};
            for (radio *each : std::initializer_list<radio *>{&home_, &old_, &guest_.station()})
                each->hear(frame);
            board_clock.advance(1ms);
            while (wire_.waiting())
                wire_.take();
            if (home_.stations().size() > access_point_settings{}.most_stations)
                std::abort();
        }
        far_end stream{around_, [](const bytes &) {}};
        (void)stream.receive(input);
    }

    ~world() { std::fprintf(stderr, "%zu frames\n", frames_); }

private:
    void join()
    {
        bool is_over = false;
        guest_.join("home", passphrase, [&](wifi_guest::outcome) { is_over = true; });
        while (!is_over)
            board_clock.advance(board_clock.next - board_clock.now);
    }

    bytes next_mpdu(byte_reader &in) const
    {
        std::uint8_t kind = in.u8(), count = in.u8();
        if (kind & whole_frame_mark)
            return copy_of(in.bytes(std::min<std::size_t>(count, in.left())));
        bytes mpdu = heard_[kind % heard_.size()];
        for (count %= most_changes; count > 0 && in.left() > 0; --count) {
            std::size_t place = in.le16();
            if (place < mpdu.size())
                mpdu[place] = in.u8();
            else
                mpdu.resize(place % longest_frame);
        }
        return mpdu;
    }

    air around_;
    cable wire_;
    access_point_mac home_{around_, {2, 0, 0, 0, 2, 1}, {}};
    access_point_mac old_{around_, {2, 0, 0, 0, 2, 2}, {}};
    wifi_guest guest_{around_, guest_mac, wire_};
    std::vector<bytes> heard_;
    std::size_t frames_ = 0;
};

}  // namespace

// Frames stay in queues from one input to the next, which the leak checker would look into each
// time. A real leak ends at the memory limit.
extern "C" const char *__asan_default_options()
{
    return "detect_leaks=0";
}

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t *data, std::size_t size)
{
    static world all;
    all.take({data, size});
    return 0;
}
