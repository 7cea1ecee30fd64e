#include "machine/network/tap_network.h"

#include <cerrno>
#include <fcntl.h>
#include <net/if.h>
#include <sys/ioctl.h>
#include <thread>
#include <unistd.h>

#include <linux/if_tun.h>

#include "machine/core/core.h"

namespace machine {
namespace {

constexpr std::size_t longest_frame = 65536;

// Runs on a host thread of its own until the device is deleted. Then the cable loses its link.
void read_frames(int tap, cable *to_printer)
{
    frame buffer(longest_frame);
    for (;;) {
        ssize_t length = read(tap, buffer.data(), buffer.size());
        if (length < 0 && errno != EINTR)
            break;
        if (length > 0)
            post([to_printer, arrived = frame(buffer.begin(), buffer.begin() + length)] {
                to_printer->deliver(arrived);
            });
    }
    post([to_printer] { to_printer->connect(nullptr); });
}

}  // namespace

int connect_to_tap(cable &to_printer, const std::string &device)
{
    // For root, TUNSETIFF would make a missing device, which is connected to nothing.
    if (device.size() >= IFNAMSIZ || if_nametoindex(device.c_str()) == 0)
        return ENODEV;
    int tap = open("/dev/net/tun", O_RDWR | O_CLOEXEC);
    if (tap < 0)
        return errno;
    ifreq request{};
    request.ifr_flags = IFF_TAP | IFF_NO_PI;
    device.copy(request.ifr_name, device.size());
    if (ioctl(tap, TUNSETIFF, &request) != 0) {
        int error = errno;
        close(tap);
        return error;
    }

    to_printer.connect([tap](frame_view sent) {
        // While the device is down, frames are lost.
        [[maybe_unused]] ssize_t written = write(tap, sent.data(), sent.size());
    });
    std::thread{read_frames, tap, &to_printer}.detach();
    return 0;
}

}  // namespace machine
