// port.h: the part of an interface that talks to its driver.
#pragma once

#include <deque>
#include <vector>

#include "common/base/bytes/byte_reader.h"
#include "kits/kernel/kernel.h"
#include "kits/tcpip/diagnostics.h"
#include "kits/tcpip/ethernet/driver_buffers.h"
#include "kits/tcpip/ethernet/report_queue.h"

namespace tcpip {

using frame = std::vector<std::uint8_t>;

class port {
public:
    explicit port(tm_interface &interface) : interface_{interface} {}

    // These only queue work for serve(), so lwIP's callbacks may use them.
    void send(frame outgoing);
    void join_multicast(const tm_mac_addr &address);
    void leave_multicast(const tm_mac_addr &address);

    // Whether so many frames wait that senders without flow control should pause.
    bool is_congested() const;

    // These call the driver, and may wait.
    int open();
    void close();
    // Gives the driver what was queued, and wakes the receive thread if reports wait for it.
    void serve();

    // The receive thread's tfWaitReceiveInterface() and tfRecvInterface().
    void wait_for_work();
    void do_work();

    // What interface.h has for drivers to call.
    void frames_arrived(int count);
    void frames_were_sent();
    void send_complete();

    tm_driver driver{};
    report_queue reports;  // run by the receive thread
    tm_interface_counters counters;

private:
    bool has_work() const { return to_receive_ != 0 || may_send_ || !reports.empty(); }
    void wake_receive_thread();
    void receive_frame();
    void load_multicast_list();
    // Returns whether the driver can take another frame.
    bool make_room();
    void send_oldest();

    tm_interface &interface_;
    tx_mutex driver_lock_{.name = "tcpip driver", .inherit = true};  // keeps the frames in order
    tx_semaphore work_{.name = "tcpip receive"};
    unsigned to_receive_ = 0;  // frames that the driver has announced
    bool may_send_ = false;    // frames wait, and the driver may have room again

    std::deque<frame> to_send_;
    std::deque<driver_buffer_owner> at_driver_;

    std::vector<tm_mac_addr> multicasts_;  // once for each group that maps to it
    bool multicasts_changed_ = false;
};

}  // namespace tcpip
