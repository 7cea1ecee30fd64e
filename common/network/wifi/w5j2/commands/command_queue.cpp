// command_queue.cpp: commands on their way to the module, one at a time, and their answers.
#include <algorithm>
#include <array>
#include <cstring>
#include <deque>
#include <optional>

#include "common/network/wifi/w5j2/card/card.h"
#include "common/network/wifi/w5j2/commands/driver_parts.h"
#include "common/network/wifi/w5j2/commands/operations.h"
#include "common/network/wifi/w5j2/commands/timers.h"
#include "kits/kernel/kernel.h"

namespace {

constexpr std::size_t largest_command = 5120;
constexpr std::size_t most_commands = 30;
// In the header: see commands.h.
constexpr std::size_t code_at = 0, length_at = 2, sequence_at = 4, interface_at = 5;
constexpr std::uint32_t answer_time_ms = 60'000, sleep_confirm_time_ms = 2'000;

struct command {
    dlan_priv_rec *priv;
    std::uint16_t code;
    bool is_raw;  // made by a user, who gets the answer as it comes
    dlan_request_rec *request;
    std::vector<std::uint8_t> bytes;
};

struct {
    std::deque<command> pending, scans;
    std::optional<command> in_flight;
    // The answer is being read, so its request can't be cancelled.
    bool is_answering = false;
    bool is_being_written = false;
    std::uint8_t sequence = 0;
    dlan_timer timer;
} queue;

void finish(dlan_request_rec *request, std::uint32_t result)
{
    if (!request)
        return;
    request->result = result;
    wosl_ioctl_complete(*request, result == DLAN_OK ? DLAN_DONE : DLAN_FAILED);
}

void put_le16(std::span<std::uint8_t> bytes, std::size_t at, std::size_t value)
{
    bytes[at] = static_cast<std::uint8_t>(value);
    bytes[at + 1] = static_cast<std::uint8_t>(value >> 8);
}

// --- queueing

// Returns false when the order can't become a command.
bool build(command &built, const dlan_command_order &order)
{
    if (built.is_raw) {
        built.bytes.assign(order.data.begin(), order.data.end());
        return built.bytes.size() >= wlan_command_header && built.bytes.size() <= largest_command;
    }
    const dlan_command_row *row = wlan_find_command(*built.priv, order.code);
    if (!row)
        return false;
    built.bytes.resize(largest_command);
    byte_writer body{std::span{built.bytes}.subspan(wlan_command_header)};
    if ((row->build && !row->build(*built.priv, order, body)) || body.failed())
        return false;
    built.bytes.resize(wlan_command_header + body.size());
    put_le16(built.bytes, code_at, order.code);
    put_le16(built.bytes, length_at, built.bytes.size());
    return true;
}

// What ends sleep passes all others.
bool is_urgent(const dlan_command_order &order)
{
    if (order.code == WLAN_CMD_HOST_SLEEP)
        return order.action == dlan_action_set &&
               byte_reader{order.data}.le32() == dlan_no_host_sleep;
    return order.code == WLAN_CMD_PS_MODE && order.action == wlan_ps_disable &&
           dlan_adapter.power_state != DLAN_AWAKE;
}

// --- answers

// The answer to a user's own command.
void copy_raw_answer(byte_span answer, dlan_request_rec *request)
{
    if (!request)
        return;
    std::span<std::uint8_t> room = request->bytes(dlan_whole_bytes_at, answer.size());
    std::copy_n(answer.begin(), room.size(), room.begin());
    request->set(dlan_whole_length_at, static_cast<std::uint32_t>(room.size()));
}

// A refused scan is over. In an ad hoc network, the module may refuse to sleep.
void handle_refusal(const command &refused, byte_reader body)
{
    if (refused.code == WLAN_CMD_SCAN) {
        wlan_flush_scan_pending();
        wlan_raise_os_event(*refused.priv, DLAN_EVENT_SCAN_REPORT);
    }
    std::uint16_t action = body.le16(), sleep_kinds = body.le16();
    if (refused.code == WLAN_CMD_PS_MODE && action == wlan_ps_enable &&
        sleep_kinds & SLEEP_BETWEEN_BEACONS && refused.priv->net_mode == WLAN_IBSS)
        dlan_adapter.power_save_mode = false;
}

// Returns the result for the request.
std::uint32_t read_answer(command &answered, byte_span answer)
{
    byte_reader in{answer};
    std::uint16_t code = in.le16();
    in.skip(4);  // length, sequence, interface
    std::uint16_t result = in.le16();
    if (!(code & wlan_response_bit) || in.failed())
        return DLAN_REFUSED_BY_CHIP;
    if (answered.is_raw)
        copy_raw_answer(answer, answered.request);
    if (result != 0) {
        handle_refusal(answered, in);
        // Some callers of the printer's own network are told the module's number: report_failure()
        // (../access_point/uap_private.cpp).
        return answered.priv->is_station() ? std::uint32_t{DLAN_REFUSED_BY_CHIP} : result;
    }
    // The state of host sleep follows the module, whoever has changed it.
    const dlan_command_row *row = wlan_find_command(*answered.priv, answered.code);
    if (!row || !row->answer || (answered.is_raw && answered.code != WLAN_CMD_HOST_SLEEP))
        return DLAN_OK;
    if (row->answer(*answered.priv, in, answered.is_raw ? nullptr : answered.request))
        return DLAN_OK;
    if (answered.request && answered.request->result != DLAN_OK)
        return answered.request->result;
    return DLAN_COMMAND_FAILED;
}

void give_up_command(std::uint32_t why)
{
    queue.timer.stop();
    command failed = std::move(*queue.in_flight);
    queue.in_flight.reset();
    if (failed.code == WLAN_CMD_SCAN) {
        wlan_flush_scan_pending();
        wlan_raise_os_event(*failed.priv, DLAN_EVENT_SCAN_REPORT);
    }
    finish(failed.request, why);
    if (dlan_adapter.hw_status == DLAN_INITIALISING)
        wlan_fail_start();
}

// Whatever is sent next wakes the module, if it sleeps all the same.
void give_up_sleep_confirm()
{
    if (dlan_adapter.power_state == DLAN_SLEEP_CONFIRMED)
        dlan_adapter.power_state = DLAN_AWAKE;
}

// A late answer is told by its sequence number, so the next command can go out.
void wlan_command_timeout()
{
    if (!queue.in_flight || queue.is_answering)
        return;
    ++dlan_adapter.cmd_timeout_count;
    WIFI_LOG(LOG_WARNING, "no answer to command 0x%X\n", queue.in_flight->code);
    dlan_priv_rec &priv = *queue.in_flight->priv;
    give_up_command(DLAN_COMMAND_TIMEOUT);
    wlan_raise_os_event(priv, DLAN_EVENT_COMMAND_TIMEOUT);
}

int write_command(byte_span bytes)
{
    dlan_buffer transfer =
        wlan_alloc_buffer(sizeof dlan_command_type + bytes.size(), 0, DLAN_COMMAND);
    std::span<std::uint8_t> data = transfer->data();
    std::memcpy(data.data(), &dlan_command_type, sizeof dlan_command_type);
    std::ranges::copy(bytes, data.begin() + sizeof dlan_command_type);
    queue.is_being_written = true;
    if (wlan_write_data_async(transfer, DLAN_COMMAND_PORT) == dlan_write::started)
        return 0;
    queue.is_being_written = false;
    return -1;
}

// Fills in the sequence number and the interface.
void complete_header(std::span<std::uint8_t> bytes, const dlan_priv_rec &priv)
{
    bytes[sequence_at] = ++queue.sequence;
    bytes[interface_at] = static_cast<std::uint8_t>(priv.if_number | priv.if_type << 4);
}

}  // namespace

int wlan_issue_command(dlan_priv_rec &priv, const dlan_command_order &order,
                       dlan_request_rec *request)
{
    auto refuse = [&](std::uint32_t why) { return request ? request->fail(why) : DLAN_FAILED; };
    bool is_reset = dlan_adapter.hw_status == DLAN_RESET && order.code != WLAN_CMD_FUNC_INIT;
    if (dlan_adapter.removed || is_reset)
        return refuse(DLAN_NO_MODULE);
    if (queue.pending.size() + queue.scans.size() >= most_commands)
        return refuse(DLAN_NO_MEMORY);
    command built{.priv = &priv,
                  .code = order.code,
                  .is_raw = order.code == dlan_whole_command,
                  .request = request,
                  .bytes = {}};
    if (!build(built, order))
        return refuse(DLAN_COMMAND_NOT_SENT);
    if (built.is_raw)
        built.code =
            static_cast<std::uint16_t>(built.bytes[code_at] | built.bytes[code_at + 1] << 8);
    if (order.code == WLAN_CMD_SCAN)
        queue.scans.push_back(std::move(built));
    else if (is_urgent(order))
        queue.pending.push_front(std::move(built));
    else
        queue.pending.push_back(std::move(built));
    return DLAN_PENDING;
}

// --- scans

bool wlan_send_next_scan()
{
    if (queue.scans.empty())
        return false;
    dlan_adapter.scan_running = true;
    queue.pending.push_back(std::move(queue.scans.front()));
    queue.scans.pop_front();
    return true;
}

void wlan_flush_scan_pending()
{
    queue.scans.clear();
    dlan_adapter.scan_running = false;
}

// --- sending

bool wlan_has_sent_command()
{
    return queue.in_flight || queue.is_being_written;
}

bool wlan_has_commands()
{
    return wlan_has_sent_command() || !queue.pending.empty();
}

bool wlan_can_send_command()
{
    return !wlan_has_sent_command() && !queue.pending.empty();
}

int wlan_send_next_command()
{
    queue.in_flight = std::move(queue.pending.front());
    queue.pending.pop_front();
    complete_header(queue.in_flight->bytes, *queue.in_flight->priv);
    int result = write_command(queue.in_flight->bytes);
    // The module may have gone meanwhile, and all commands with it.
    if (!queue.in_flight)
        return result;
    if (result != 0) {
        give_up_command(DLAN_COMMAND_NOT_SENT);
    } else if (queue.in_flight->code == WLAN_CMD_EMPTY_D5) {
        // Nobody answers this one.
        dlan_request_rec *request = queue.in_flight->request;
        queue.in_flight.reset();
        finish(request, DLAN_OK);
    } else {
        queue.timer.start(answer_time_ms, wlan_command_timeout);
    }
    return result;
}

void wlan_command_write_done(int status)
{
    queue.is_being_written = false;
    if (status == 0)
        return;
    if (queue.in_flight)
        give_up_command(DLAN_COMMAND_NOT_SENT);
    else
        give_up_sleep_confirm();
}

// The module stays awake without it, and asks again.
int wlan_send_sleep_confirm()
{
    constexpr std::uint16_t with_answer = 1;
    std::array<std::uint8_t, wlan_command_header + 4> bytes{};
    put_le16(bytes, code_at, WLAN_CMD_PS_MODE);
    put_le16(bytes, length_at, bytes.size());
    put_le16(bytes, wlan_command_header, wlan_ps_confirm);
    put_le16(bytes, wlan_command_header + 2, with_answer);
    complete_header(bytes, dlan_station());
    dlan_adapter.power_state = DLAN_SLEEP_CONFIRMED;
    queue.timer.start(sleep_confirm_time_ms, give_up_sleep_confirm);
    int result = write_command(bytes);
    if (result != 0)
        give_up_sleep_confirm();
    return result;
}

// --- answers

void wlan_handle_command_response(byte_span answer)
{
    if (answer.size() < wlan_command_header || answer[sequence_at] != queue.sequence) {
        WIFI_LOG(LOG_WARNING, "W5J2: a late answer\n");
        return;
    }
    queue.timer.stop();
    if (!queue.in_flight) {
        if (dlan_adapter.power_state == DLAN_SLEEP_CONFIRMED)
            wlan_sleep_confirm_response(answer);
        return;
    }
    dlan_adapter.cmd_timeout_count = 0;
    queue.is_answering = true;
    std::uint32_t result = read_answer(*queue.in_flight, answer);
    queue.is_answering = false;
    command answered = std::move(*queue.in_flight);
    queue.in_flight.reset();
    // A scan's request ends with its last command.
    if (answered.code != WLAN_CMD_SCAN || !dlan_adapter.scan_running || result != DLAN_OK)
        finish(answered.request, result);
    if (dlan_adapter.hw_status != DLAN_INITIALISING)
        return;
    if (result == DLAN_OK)
        wlan_go_on_starting(answered.code);
    else
        wlan_fail_start();
}

// --- cancelling

void wlan_cancel_request_commands(dlan_request_rec &request)
{
    // The answer has come, and completes the request soon.
    while (queue.is_answering && queue.in_flight->request == &request)
        tx_thread_sleep(1);
    if (queue.in_flight && queue.in_flight->request == &request)
        queue.in_flight->request = nullptr;
    wlan_forget_warm_reset(request);
    auto is_its = [&](const command &each) { return each.request == &request; };
    std::erase_if(queue.pending, is_its);
    if (std::erase_if(queue.scans, is_its) != 0 || request.group() == WLAN_GROUP_SCAN)
        wlan_flush_scan_pending();
}

void wlan_cancel_all_commands()
{
    queue.timer.stop();
    std::vector<dlan_request_rec *> requests;
    // A scan has many commands for one request.
    const dlan_request_rec *answered = queue.is_answering ? queue.in_flight->request : nullptr;
    auto take = [&](const command &each) {
        if (each.request && each.request != answered &&
            std::ranges::find(requests, each.request) == requests.end())
            requests.push_back(each.request);
    };
    if (queue.in_flight && !queue.is_answering) {
        take(*queue.in_flight);
        queue.in_flight.reset();
    }
    std::ranges::for_each(queue.pending, take);
    std::ranges::for_each(queue.scans, take);
    queue.pending.clear();
    queue.is_being_written = false;
    wlan_flush_scan_pending();
    for (dlan_request_rec *request : requests)
        finish(request, DLAN_COMMAND_CANCELLED);
}
