/*
 * Carries frames between lwIP and the driver. send() only queues; serve() later copies the frames
 * into driver buffers under driver_lock_, and at_driver_ owns these until send_complete(). The
 * driver's notifications merely note the work and wake the receive thread, which loops through
 * wait_for_work() and do_work() to take in frames, settle the stack and run the queued reports.
 * Multicast changes are likewise only noted, and reach the driver with the next serve() while the
 * interface is up.
 */
#include "kits/tcpip/ethernet/port.h"

#include <algorithm>
#include <utility>

#include "kits/kernel/guards.h"
#include "kits/tcpip/ethernet/wire.h"
#include "kits/tcpip/stack/interfaces.h"
#include "kits/tcpip/stack/stack.h"

namespace tcpip {
namespace {

constexpr std::size_t most_at_driver = 32;
// A TCP window is larger than the driver's ring, so frames wait here. These are 90 full windows.
constexpr std::size_t most_to_send = 4096;
// 4096 / 4 = 1024 waiting frames count as congestion, long before send() starts to discard.
constexpr std::size_t congested_queue = most_to_send / 4;

}  // namespace

int port::open()
{
    mutex_guard guard{driver_lock_};
    netif &lwip = interface_.lwip;
    if (netif_is_up(&lwip))
        return TM_ENOERROR;
    if (driver.open(&interface_) != 0)
        return TM_ENETDOWN;
    if (driver.get_phys_addr(&interface_, lwip.hwaddr) != 0) {
        driver.close(&interface_);
        return TM_ENETDOWN;
    }
    // The newly opened driver has no list yet, even if the groups haven't changed since the last
    // time.
    multicasts_changed_ = true;
    netif_set_up(&lwip);
    return TM_ENOERROR;
}

void port::close()
{
    serve();  // a DHCP release, for instance
    mutex_guard guard{driver_lock_};
    if (!netif_is_up(&interface_.lwip))
        return;
    netif_set_down(&interface_.lwip);
    to_send_.clear();
    // The driver is closed before its buffers are freed, since until then the device may still
    // read them.
    driver.close(&interface_);
    at_driver_.clear();
    to_receive_ = 0;
}

void port::serve()
{
    if (!to_send_.empty() || (multicasts_changed_ && netif_is_up(&interface_.lwip))) {
        mutex_guard guard{driver_lock_};
        load_multicast_list();
        // Stops when the driver is full; the remaining frames wait for a later serve().
        while (!to_send_.empty() && make_room())
            send_oldest();
    }
    if (!reports.empty())
        wake_receive_thread();
}

// --- sending

void port::send(frame outgoing)
{
    if (!netif_is_up(&interface_.lwip) || to_send_.size() >= most_to_send ||
        outgoing.size() > longest_frame)
        ++counters.out.discards;
    else
        to_send_.push_back(std::move(outgoing));
}

bool port::is_congested() const
{
    return to_send_.size() >= congested_queue;
}

bool port::make_room()
{
    // Asks the driver to finish sent frames, which shortens at_driver_ through send_complete();
    // hence the second look at the size.
    if (at_driver_.size() >= most_at_driver)
        driver.ioctl(&interface_, TM_DEV_SEND_COMPLETE, nullptr, 0);
    return at_driver_.size() < most_at_driver;
}

void port::send_oldest()
{
    frame oldest = std::move(to_send_.front());
    to_send_.pop_front();
    int length = static_cast<int>(oldest.size());
    tm_driver_buffer *buffer;
    // The frame has left the queue already, so without a buffer it is lost and counted as a
    // discard.
    if (!tcpip_get_driver_buffer(&buffer, length)) {
        ++counters.out.discards;
        return;
    }
    std::ranges::copy(oldest, buffer->bytes);
    at_driver_.emplace_back(buffer);  // first, since the driver may complete it within send()
    constexpr int last = 1;
    if (driver.send(&interface_, buffer->bytes, length, last) == 0)
        return count_frame(counters.out, oldest);
    ++counters.out.errors;
    // The refused frame is the newest and sits at the back, while completed ones leave from the
    // front.
    if (!at_driver_.empty())
        at_driver_.pop_back();
}

// Frees the oldest buffer, so the driver has to complete frames in the order it got them.
void port::send_complete()
{
    if (!at_driver_.empty())
        at_driver_.pop_front();
}

void port::frames_were_sent()
{
    if (to_send_.empty())
        return;
    may_send_ = true;
    wake_receive_thread();
}

// --- the receive thread

void port::frames_arrived(int count)
{
    to_receive_ += static_cast<unsigned>(std::max(count, 0));
    wake_receive_thread();
}

void port::wake_receive_thread()
{
    // Many wake-ups before the thread runs collapse into one; wait_for_work() tests for the work
    // itself and doesn't count puts.
    if (work_.count == 0)
        tx_semaphore_put(work_);
}

void port::wait_for_work()
{
    while (!has_work())
        tx_semaphore_get(work_, TX_WAIT_FOREVER);
}

void port::do_work()
{
    // Cleared before the work, so a notification that comes in meanwhile sets it again and isn't
    // lost.
    may_send_ = false;
    if (to_receive_ != 0) {
        --to_receive_;
        receive_frame();
    }
    settle();
    reports.run();
}

void port::receive_frame()
{
    std::uint8_t *bytes = nullptr;
    int length = 0;
    tm_driver_buffer *buffer = nullptr;
    std::uint16_t offload = 0;  // unused: lwIP checks all checksums itself
    if (driver.recv(&interface_, &bytes, &length, &buffer, &offload) != 0)
        return;
    // Gives the buffer back on every way out, so `received` must not be used beyond this method.
    driver_buffer_owner owned{buffer};
    byte_span received{bytes, static_cast<std::size_t>(length)};
    count_frame(counters.in, received);
    if (!netif_is_up(&interface_.lwip) || !take_frame(interface_, received))
        ++counters.in.discards;
}

// --- the multicast filter

void port::join_multicast(const tm_mac_addr &address)
{
    // Duplicates are kept as a count: if two groups share a MAC address, leaving one erases one
    // entry and the other still receives.
    multicasts_.push_back(address);
    multicasts_changed_ = true;
}

void port::leave_multicast(const tm_mac_addr &address)
{
    if (auto joined = std::ranges::find(multicasts_, address); joined != multicasts_.end())
        multicasts_.erase(joined);
    multicasts_changed_ = true;
}

void port::load_multicast_list()
{
    // While the interface is down the flag stays set, so the change is loaded after the next
    // open().
    if (!netif_is_up(&interface_.lwip) || !multicasts_changed_)
        return;
    multicasts_changed_ = false;
    std::vector<tm_mac_addr> list = multicasts_;
    // std::unique only drops neighbours, so the list must be sorted first.
    std::ranges::sort(list);
    list.erase(std::unique(list.begin(), list.end()), list.end());
    driver.ioctl(&interface_, TM_DEV_SET_MCAST_LIST, list.data(), static_cast<int>(list.size()));
}

}  // namespace tcpip
