// commands.h: commands to the W5J2, and its answers and events.
//
// A command is built when it is queued. They go out one at a time, from dlan_run_main_loop():
//
//     code (2) | length (2), header included | sequence (1) | interface (1) | result (2) | body
//
// The interface is its number, and from bit 4 on its type. The answer is the same with bit 15 of
// the code set. When it has come, the command's request, if it has one, is completed with
// wosl_ioctl_complete().
#pragma once

#include <optional>

#include "common/base/bytes/byte_writer.h"
#include "common/network/wifi/w5j2/commands/core.h"
#include "common/network/wifi/w5j2/commands/request_ids.h"
#include "common/network/wifi/w5j2/commands/timers.h"

// --- requests: what users want of an interface

enum dlan_op : std::uint32_t { DLAN_SET = 1, DLAN_GET = 2 };
// What functions return that take a request. With DLAN_PENDING it completes later.
enum dlan_status : int { DLAN_DONE = 0, DLAN_PENDING = 1, DLAN_FAILED = -1 };

enum dlan_result : std::uint32_t {
    DLAN_OK = 0,
    DLAN_NO_MODULE = 1,  // it has gone, or takes nothing while it is reset
    DLAN_REFUSED_BY_CHIP = 3,
    DLAN_BAD_FRAME = 0x80000001,
    DLAN_TRANSFER_FAILED = 0x80000003,
    DLAN_NO_BUILDER = 0x80000004,
    DLAN_COMMAND_TIMEOUT = 0x80000005,
    DLAN_COMMAND_NOT_SENT = 0x80000006,
    DLAN_COMMAND_CANCELLED = 0x80000007,
    DLAN_COMMAND_FAILED = 0x80000008,
    DLAN_JOIN_FAILED = 0x80000009,
    DLAN_SETUP_FAILED = 0x8000000A,
    DLAN_UNSUPPORTED = 0x8000000B,
    DLAN_REGION_REFUSES = 0x8000000C,
    DLAN_ELEMENT_REFUSED = DLAN_REGION_REFUSES,  // no slot suits a custom element
    DLAN_BAD_ARGUMENT = 0x8000000E,
    DLAN_NO_MEMORY = 0x8000000F,
};

constexpr std::size_t dlan_first_value = 4;  // a place in the payload of requests

// A request of an interface. The payload begins with the request's number (4), whose upper half is
// its group. Places count from there, so the values begin at dlan_first_value. Which ones a request
// has stands beside the function that handles it, in ../station, ../data or ../access_point. Reads
// past the end give zeros, and writes there are ignored.
struct dlan_request_rec {
    dlan_request_rec(wlan_request sub_id, dlan_op op);

    std::uint32_t result = DLAN_OK;  // a dlan_result, or what the module has answered
    std::uint8_t if_index = 0;
    dlan_op op;
    std::vector<std::uint8_t> payload;  // as long as the group's longest
    std::uint32_t bytes_done = 0;       // not used

    std::uint32_t sub_id() const { return get(0); }
    std::uint32_t group() const { return sub_id() & 0xFFFF0000; }

    // `width` is 1, 2 or 4 bytes.
    std::uint32_t get(std::size_t at, unsigned width = 4) const;
    void set(std::size_t at, std::uint32_t value, unsigned width = 4);
    // The payload from there on: `count` bytes, or fewer at its end.
    std::span<std::uint8_t> bytes(std::size_t at, std::size_t count);

    // A whole record, which must lie within the payload.
    template <typename Record>
    Record read(std::size_t at = dlan_first_value) const
    {
        Record record{};
        byte_span from = byte_span{payload}.subspan(at, sizeof record);
        std::copy(from.begin(), from.end(), reinterpret_cast<std::uint8_t *>(&record));
        return record;
    }
    template <typename Record>
    void write(const Record &record, std::size_t at = dlan_first_value)
    {
        auto *from = reinterpret_cast<const std::uint8_t *>(&record);
        std::copy_n(from, sizeof record, bytes(at, sizeof record).begin());
    }

    // Sets the result, and returns DLAN_FAILED.
    int fail(std::uint32_t why)
    {
        result = why;
        return DLAN_FAILED;
    }

    struct dlan_waiter *waiter = nullptr;  // null: nobody waits, and the request is deleted
};

// Hands a request to its interface. Returns a dlan_status. Most callers want wosl_request_ioctl()
// (../card/requests.h), which waits.
int dlan_submit_request(dlan_request_rec &request);
// Takes the request from its commands: nothing completes it after this. Returns at once, unless its
// answer is being read.
void wlan_cancel_request_commands(dlan_request_rec &request);

// --- commands

struct dlan_command_order {
    std::uint16_t code;        // a dlan_command_code, or dlan_whole_command
    std::uint16_t action = 0;  // dlan_action_get or _set, or one that only this command has
    std::uint32_t sub_id = 0;  // what the command is about, where its builder asks for that
    byte_span data{};          // what the builder needs; only until wlan_issue_command() returns
};
constexpr std::uint16_t dlan_action_get = 0, dlan_action_set = 1;
// The code of an order whose data is a command, header and all. The request gets the answer as it
// comes.
constexpr std::uint16_t dlan_whole_command = 0;
// Places in that request: the length of the command, or of its answer, and the bytes.
constexpr std::size_t dlan_whole_length_at = 4, dlan_whole_bytes_at = 8;

// Queues a command; the request, if there is one, completes with its answer, and that of a scan
// with the last one. Returns DLAN_PENDING, or DLAN_FAILED with the request's result set.
int wlan_issue_command(dlan_priv_rec &priv, const dlan_command_order &order,
                       dlan_request_rec *request = nullptr);

// A record as an order's data.
template <typename Record>
byte_span dlan_bytes_of(const Record &record)
{
    return {reinterpret_cast<const std::uint8_t *>(&record), sizeof record};
}

// Commands carry many values as TLVs: type (2), length (2), value.
inline void wlan_append_tlv(byte_writer &out, std::uint16_t type, byte_span value)
{
    out.le16(type);
    out.le16(static_cast<std::uint16_t>(value.size()));
    out.bytes(value);
}
constexpr std::size_t wlan_tlv_header_size = 4;  // type and length
// Calls `visit(type, value)` for each TLV. Ends before one that runs past the end.
template <typename Visit>
void wlan_visit_tlvs(byte_span tlvs, Visit visit)
{
    byte_reader in{tlvs};
    while (in.left() >= wlan_tlv_header_size) {
        std::uint16_t type = in.le16();
        byte_span value = in.bytes(in.le16());
        if (in.failed())
            return;
        visit(type, value);
    }
}

// How a command is built, and what its answer does. Each folder has a table of its own commands.
struct dlan_command_row {
    std::uint16_t code;
    // Writes the body. Returns false to refuse. Null: it has none.
    bool (*build)(dlan_priv_rec &priv, const dlan_command_order &order, byte_writer &body);
    // Reads the body of a successful answer. The request may be null. Returns false when it is of
    // no use; then the request fails. Null: there is nothing to do.
    bool (*answer)(dlan_priv_rec &priv, byte_reader body, dlan_request_rec *request);
};
// A station's command, also for the other interface's table. Null when there is none.
const dlan_command_row *wlan_find_station_command(std::uint16_t code);

// Requests that only carry values to a command, and back from its answer, stand in a table. Queues
// the command of such a request; returns nothing for others.
std::optional<int> wlan_issue_mapped_request(dlan_priv_rec &priv, dlan_request_rec &request);

// The commands of a scan wait in a queue of their own. This moves the next one to the others.
// Returns false when there is none.
bool wlan_send_next_scan();
// Drops them all, without completing their requests. No scan is running afterwards.
void wlan_flush_scan_pending();

// Does all the work there is, unless another thread is doing it. Returns 0, or -1 when this thread
// couldn't send a command.
int dlan_run_main_loop();

// --- events for the users

enum dlan_driver_event : std::uint32_t {
    DLAN_EVENT_IGNORED = 1,
    DLAN_EVENT_ADHOC_SENSED = 2,
    DLAN_EVENT_ADHOC_LOST = 3,
    DLAN_EVENT_LINK_LOST = 4,
    DLAN_EVENT_PAIRWISE_MIC_FAILURE = 5,
    DLAN_EVENT_GROUP_MIC_FAILURE = 6,
    DLAN_EVENT_BEACON_RSSI_LOW = 7,
    DLAN_EVENT_BEACON_RSSI_HIGH = 8,
    DLAN_EVENT_BEACON_SNR_LOW = 9,
    DLAN_EVENT_BEACON_SNR_HIGH = 10,
    DLAN_EVENT_MAX_FAIL = 11,
    DLAN_EVENT_DATA_RSSI_LOW = 12,
    DLAN_EVENT_DATA_RSSI_HIGH = 13,
    DLAN_EVENT_DATA_SNR_LOW = 14,
    DLAN_EVENT_DATA_SNR_HIGH = 15,
    DLAN_EVENT_LINK_QUALITY = 16,
    DLAN_EVENT_PORT_RELEASE = 17,
    DLAN_EVENT_PRE_BEACON_LOST = 18,
    DLAN_EVENT_WMM_CHANGED = 19,
    DLAN_EVENT_HOST_SLEEP_WAKEUP = 20,
    DLAN_EVENT_HEART_BEAT = 21,
    DLAN_EVENT_WEP_ICV_ERROR = 22,
    DLAN_EVENT_TX_STOPPED = 23,
    DLAN_EVENT_TX_RESUMED = 24,
    DLAN_EVENT_CHANNEL_SWITCH = 25,
    DLAN_EVENT_BANDWIDTH_CHANGED = 26,
    DLAN_EVENT_UAP_STARTED = 27,
    DLAN_EVENT_UAP_ACTIVE = 28,
    DLAN_EVENT_UAP_IDLE = 29,
    DLAN_EVENT_STA_JOINED = 30,
    DLAN_EVENT_STA_LEFT = 31,
    DLAN_EVENT_CONNECTED = 0x80000001,      // with the BSSID
    DLAN_EVENT_DEFERRED_WORK = 0x80000002,  // commands were queued outside the main loop
    DLAN_EVENT_HOST_SLEEP_ON = 0x80000003,
    DLAN_EVENT_HOST_SLEEP_OFF = 0x80000004,
    DLAN_EVENT_MGMT_FRAME = 0x80000005,
    DLAN_EVENT_OBSS_SCAN = 0x80000006,
    DLAN_EVENT_FORWARD = 0x80000007,  // the module's event, as it came
    DLAN_EVENT_SCAN_REPORT = 0x80000008,
    DLAN_EVENT_REPORT_READY = 0x80000009,
    DLAN_EVENT_TEXT = 0x8000000A,
    DLAN_EVENT_COMMAND_TIMEOUT = 0x8000000B,
};
// Tells the card (../card/card.h). `event` is a dlan_driver_event.
void wlan_raise_os_event(dlan_priv_rec &priv, std::uint32_t event, byte_span data = {});

// --- the radar check

// What the module is to measure: a measurement request of 802.11h.
struct dlan_measurement {
    wifi_address mac_addr;  // the interface's own
    std::uint8_t token;     // 0: the next one
    std::uint8_t mode, type, channel;
    std::uint8_t start_time[8];
    std::uint16_t duration;
};
static_assert(sizeof(dlan_measurement) == 20);
// Has the module measure. Returns a dlan_status. DLAN_EVENT_REPORT_READY tells when the report is
// there.
int wlan_send_report_request(dlan_priv_rec &priv, dlan_measurement wanted,
                             dlan_request_rec *request = nullptr);
// The last report, or zeros. wlan_spectrum_saw_radar() reads it.
byte_span wlan_measurement_report();

// --- requests that concern the whole module. Return a dlan_status.

// WLAN_REQ_WARM_RESET: brings module and driver back to where they were after the start.
int wlan_misc_ioctl_warm_reset(dlan_request_rec &request);
// WLAN_REQ_FUNC_INIT, with one of these.
enum dlan_function_order : std::uint32_t { DLAN_START_FUNCTIONS = 1, DLAN_END_FUNCTIONS = 2 };
int wlan_misc_func_init_shutdown(dlan_priv_rec &priv, dlan_request_rec &request);
