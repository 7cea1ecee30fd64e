/*
 * Carries requests to the module one at a time and matches each answer to its request. A caller in
 * wsm_cmd_send() places the request in the shared `wsm`, wakes the bottom half and sleeps. The
 * bottom half fetches it through wsm_get_command(), reports it with wsm_command_sent(), and hands
 * whatever arrives to wsm_handle_rx(), where a confirmation wakes the caller through finish().
 * wsm_init() has to come before the first request, since it creates the mutex and the event flags.
 */
#include "common/network/wifi/arvo2100/messages/wsm.h"

#include <algorithm>

#include "common/base/debug/dbg.h"
#include "common/network/wifi/arvo2100/messages/indications.h"
#include "common/network/wifi/arvo2100/system/events.h"
#include "common/network/wifi/arvo2100/transport/transport.h"
#include "common/network/wifi/configuration/wifi_config.h"
#include "kits/kernel/guards.h"

namespace {

constexpr std::uint32_t answer_ticks = 4000;
constexpr std::uint32_t status_ok = 0, status_pending = 14;

constexpr std::uint32_t recovery_pause_s = 60;

struct {
    tx_mutex command_mutex;
    tx_event_flags wsm_cmd_wq;
    // What is asked now.
    wsm_command command;
    bool must_send = false, is_pending = false;
    std::vector<std::uint8_t> *answer = nullptr;
    int result = 0;

    bool is_recovering = false;
    std::uint32_t last_recovery = 0;  // in ticks; 0: never
} wsm;

void finish(int result)
{
    // Stored before is_pending falls, because the waiter may leave its loop and read the result as
    // soon as it sees that.
    wsm.result = result;
    wsm.is_pending = wsm.must_send = false;
    tx_event_flags_set(wsm.wsm_cmd_wq, 1, TX_OR);
}

int wsm_confirm(std::uint16_t message, byte_reader in)
{
    // An answer to something else leaves the request pending, so the right one can still come.
    if (!wsm.is_pending || (wsm.command.id & wsm_message_mask) != message) {
        WIFI_LOG(LOG_ERR, "%s: %x isn't what was asked\n", __func__, message);
        return ARVO_EINVAL;
    }
    std::uint32_t status = in.le32();
    // Both 0 and 14 count as success, though 14 is logged below. Another status, or a message too
    // short to hold one, becomes ARVO_EINVAL for the caller.
    bool is_good = !in.failed() && (status == status_ok || status == status_pending);
    if (in.failed() || status != status_ok)
        WIFI_LOG(LOG_INFO, "wsm_generic_confirm status %d \n", status);
    // Has to precede finish(): the vector belongs to the waiting caller, and may be gone once that
    // wakes.
    if (wsm.answer)
        wsm.answer->assign(in.rest().begin(), in.rest().end());
    finish(is_good ? 0 : ARVO_EINVAL);
    // A refusal concerns only the caller. An error here would tell the transport that the module
    // is confused.
    return 0;
}

void power_cycle(void *, std::uintptr_t)
{
    wsm.last_recovery = tx_time_get();
    wConfigHwSettingChanged();
}

}  // namespace

// --- requests

int wsm_cmd_send(wsm_id id, byte_span payload, unsigned if_id, std::vector<std::uint8_t> *answer)
{
    // Held until the answer is in, so other callers queue here and `wsm` describes a single
    // request.
    mutex_guard guard{wsm.command_mutex};
    if (hw_priv.stopped)
        return ARVO_ENOLINK;
    wsm.command = {payload, static_cast<std::uint16_t>(id | if_id << wsm_if_id_shift)};
    wsm.answer = answer;
    // Stands if the loop ends without an answer because the driver was stopped.
    wsm.result = ARVO_ENOLINK;
    wsm.is_pending = wsm.must_send = true;
    arvo_bh_wakeup();
    std::uint32_t flags;
    // The flag is only a wake-up call, and is_pending decides. A flag left by wsm_fail_pending()
    // when nobody waited costs one more round.
    while (wsm.is_pending && !hw_priv.stopped) {
        if (tx_event_flags_get(wsm.wsm_cmd_wq, 1, TX_OR_CLEAR, &flags, answer_ticks) == TX_SUCCESS)
            continue;
        WIFI_LOG(LOG_ERR, "xxx if id=%d\nxxx cmd=0x%x\nxxx len=%d\n", if_id, id, payload.size());
        wsm_recovery();
    }
    wsm.is_pending = wsm.must_send = false;
    wsm.answer = nullptr;
    return wsm.result;
}

// The MIB's id and length take 4 bytes of the payload, which leaves 1616 for the data. More gives
// ARVO_ENOMEM, and nothing is sent.
int wsm_write_mib(wsm_mib id, byte_span data, unsigned if_id)
{
    int result = wsm_request(WSM_WRITE_MIB, if_id, [&](byte_writer &out) {
        out.le16(id);
        out.le16(static_cast<std::uint16_t>(data.size()));
        out.bytes(data);
    });
    if (result != 0 && result != ARVO_ENOLINK)
        WIFI_LOG(LOG_WARNING, "<WARNING> wsm_write_mib fail !!! mibId=%d\n", id);
    return result;
}

int wsm_write_mib_u32(wsm_mib id, std::uint32_t value, unsigned if_id)
{
    std::uint8_t data[4];
    byte_writer{data}.le32(value);
    return wsm_write_mib(id, data, if_id);
}

int wsm_read_mib(wsm_mib id, std::span<std::uint8_t> data, unsigned if_id)
{
    std::uint8_t payload[4];
    byte_writer out{payload};
    out.le16(id);
    out.le16(0);
    std::vector<std::uint8_t> answer;
    if (int error = wsm_cmd_send(WSM_READ_MIB, payload, if_id, &answer); error != 0)
        return error;
    byte_reader in{answer};
    bool is_right = in.le16() == id;
    byte_span value = in.bytes(in.le16());
    if (!is_right || in.failed())
        return ARVO_EINVAL;
    // The shorter side wins: of an 8-byte value, a 4-byte buffer gets the first 4, and 4 is
    // returned.
    std::size_t length = std::min(value.size(), data.size());
    std::copy_n(value.begin(), length, data.begin());
    return static_cast<int>(length);
}

int wsm_set_template(wsm_template type, byte_span frame, unsigned if_id, std::uint8_t rate)
{
    std::vector<std::uint8_t> data(4 + frame.size());
    byte_writer out{data};
    out.u8(type);
    out.u8(rate);
    out.le16(static_cast<std::uint16_t>(frame.size()));
    out.bytes(frame);
    return wsm_write_mib(MIB_TEMPLATE_FRAME, data, if_id);
}

int wsm_set_doze(bool allowed, unsigned if_id)
{
    constexpr std::uint32_t dozes = 0x02, ignores_more_data = 0x10;
    // Gives 0x12 when dozing is allowed, and 0x10 when not.
    return wsm_write_mib_u32(MIB_OPERATIONAL_MODE, ignores_more_data | (allowed ? dozes : 0),
                             if_id);
}

int wsm_reset(unsigned if_id)
{
    constexpr std::uint32_t flag = 0;  // only the module knows what 1 changes
    return wsm_request(WSM_RESET, if_id, [](byte_writer &out) { out.le32(flag); });
}

int wsm_set_channel_type(unsigned channel, wsm_channel_type type, unsigned if_id,
                         wsm_channel_use use)
{
    return wsm_request(WSM_SET_CHANNEL_TYPE, if_id, [=](byte_writer &out) {
        out.u8(0);
        out.u8(use);
        out.le16(static_cast<std::uint16_t>(channel));
        out.le32(type);
    });
}

// --- the bottom half's part

const wsm_command *wsm_get_command()
{
    return wsm.must_send ? &wsm.command : nullptr;
}

void wsm_command_sent()
{
    // is_pending stays set, as the answer is still to come.
    wsm.must_send = false;
}

int wsm_handle_rx(byte_span whole)
{
    byte_reader in{whole};
    in.skip(2);
    std::uint16_t id = in.le16();
    std::uint16_t message = id & wsm_message_mask;
    unsigned if_id = id >> wsm_if_id_shift & 0xF;
    if (message & wsm_indication_bit)
        return wsm_indication(message, if_id, in.rest());
    if (!(message & wsm_confirm_bit))
        return ARVO_EINVAL;
    // Confirmations of data frames don't answer wsm_cmd_send(), so they must not reach
    // wsm_confirm().
    if (wsm_is_frame_confirm(message))
        return wsm_frame_confirm(message, in.rest());
    return wsm_confirm(message & ~wsm_confirm_bit, in);
}

// --- start and end

void wsm_init()
{
    if (wsm.command_mutex.name)
        return;
    tx_mutex_create(wsm.command_mutex, "wsm_cmd", true);
    tx_event_flags_create(wsm.wsm_cmd_wq, "wsm_cmd_wq");
}

void wsm_start_session()
{
    // last_recovery is kept, so that the minute between recoveries also counts across sessions.
    wsm.is_pending = wsm.must_send = wsm.is_recovering = false;
    wsm_indications_reset();
}

void wsm_fail_pending()
{
    finish(ARVO_ENOLINK);
}

void wsm_recovery()
{
    if (wsm.is_recovering || hw_priv.stopped)
        return;
    wsm.is_recovering = true;
    dbg_printf("WLAN: the Wi-Fi module has failed, and is switched off and on\n");
    // Set before the waiter is woken, so that no new request starts on a module that is given up.
    hw_priv.stopped = true;
    wsm_fail_pending();
    std::uint32_t age_s = (tx_time_get() - wsm.last_recovery) / TX_TICKS_PER_SECOND;
    bool is_soon = wsm.last_recovery != 0 && age_s < recovery_pause_s;
    // A failure 20 s after the last power cycle waits another 40 s. The first one ever, or one
    // after a minute, doesn't wait.
    unsigned pause_s = is_soon ? recovery_pause_s - age_s : 0;
    arvowifi_eloop_register_timeout(pause_s, 0, power_cycle, &wsm);
}
