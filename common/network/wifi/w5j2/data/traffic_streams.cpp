// traffic_streams.cpp: WMM's settings, and streams that need the access point's admission (TSPEC).
#include <algorithm>
#include <cstdio>

#include "common/network/wifi/w5j2/data/data_parts.h"

namespace {

constexpr std::size_t status_size = 84;
constexpr std::size_t qos_info_place = 8;  // in the network's element
constexpr std::uint8_t knows_uapsd = 0x80;

// Tells the users what has become of a stream, as "TSPEC:ADDTS_RSP:[0]:TID6:UP6". Its number and
// its priority are bits of the element TSPEC.
void wlan_wmm_report_tspec(dlan_priv_rec &priv, const char *action, byte_span tspec,
                           std::uint8_t status)
{
    byte_reader in{tspec};
    in.skip(8);
    unsigned tid = in.u8() >> 1 & 15, user_priority = in.u8() >> 3 & 7;
    char text[64];
    int length = std::snprintf(text, sizeof text, "TSPEC:%s:[%u]:TID%c:UP%c", action, status,
                               '0' + tid, '0' + user_priority);
    wlan_raise_os_event(priv, DLAN_EVENT_TEXT,
                        as_byte_span({text, static_cast<std::size_t>(length)}));
}

// --- commands. An order's data is the request's payload from place 4 on: see dlan_ts_add and
// dlan_ts_delete (../commands/records.h). The commands and their answers have:
//
//     to add a stream:     result (1) | time limit in ms (4) | token (1) | status (1) | TSPEC
//     to delete a stream:  result (1) | 0 | reason (1) | TSPEC

bool wlan_cmd_ts_add(dlan_priv_rec &, const dlan_command_order &order, byte_writer &body)
{
    byte_reader in{order.data};
    in.skip(4);
    std::uint32_t timeout_ms = in.le32();
    in.skip(4);
    std::uint8_t token = in.u8();
    body.u8(0);
    body.le32(timeout_ms);
    body.u8(token);
    body.u8(0);
    body.bytes(in.bytes(in.u8()));
    return !in.failed();
}

bool wlan_ret_ts_add(dlan_priv_rec &, byte_reader body, dlan_request_rec *request)
{
    using namespace dlan_ts_add;
    if (!request)
        return true;
    std::uint8_t result = body.u8();
    body.skip(4);
    request->set(result_at, result, 1);
    request->set(token_at, body.u8(), 1);
    request->set(status_at, body.u8());
    byte_span tspec = result == 0 ? body.rest() : byte_span{};
    std::span<std::uint8_t> room =
        request->bytes(tspec_at, std::min<std::size_t>(tspec.size(), UINT8_MAX));
    std::copy_n(tspec.begin(), room.size(), room.begin());
    request->set(length_at, static_cast<std::uint32_t>(room.size()), 1);
    return true;
}

bool wlan_cmd_ts_delete(dlan_priv_rec &, const dlan_command_order &order, byte_writer &body)
{
    byte_reader in{order.data};
    in.skip(4);
    auto reason = static_cast<std::uint8_t>(in.le32());
    body.le16(0);
    body.u8(reason);
    body.bytes(in.bytes(in.u8()));
    return !in.failed();
}

bool wlan_ret_ts_delete(dlan_priv_rec &priv, byte_reader body, dlan_request_rec *request)
{
    if (!request)
        return true;
    std::uint8_t result = body.u8();
    body.skip(1);
    std::uint8_t reason = body.u8();
    request->set(dlan_ts_delete::result_at, result, 1);
    if (result == 0)
        wlan_wmm_report_tspec(priv, "DELTS_TX", body.rest(), reason);
    return true;
}

// Records of `size` bytes, which are the same in request, command and answer.
template <std::size_t size>
bool copy_record(dlan_priv_rec &, const dlan_command_order &order, byte_writer &body)
{
    body.bytes(order.data.first(std::min(size, order.data.size())));
    return true;
}

template <std::size_t size>
bool copy_answer(dlan_priv_rec &, byte_reader body, dlan_request_rec *request)
{
    if (request)
        std::ranges::copy(body.bytes(size), request->bytes(dlan_first_value, size).begin());
    return true;
}

// A record of 32 bytes, whose second one is the priority. In the command and its answer that stands
// in bits 1 to 7, and bit 0 is set. The command ends with two zero bytes.
bool wlan_cmd_priority_stats(dlan_priv_rec &, const dlan_command_order &order, byte_writer &body)
{
    byte_reader in{order.data};
    body.u8(in.u8());
    body.u8(static_cast<std::uint8_t>(in.u8() << 1 | 1));
    body.bytes(in.bytes(30));
    body.fill(2);
    return !in.failed();
}

bool wlan_ret_priority_stats(dlan_priv_rec &priv, byte_reader body, dlan_request_rec *request)
{
    copy_answer<32>(priv, body, request);
    constexpr std::size_t priority_at = dlan_first_value + 1;
    if (request)
        request->set(priority_at, request->get(priority_at, 1) >> 1, 1);
    return true;
}

bool build_status(dlan_priv_rec &, const dlan_command_order &, byte_writer &body)
{
    body.fill(status_size);
    return true;
}

bool answer_status(dlan_priv_rec &priv, byte_reader body, dlan_request_rec *)
{
    wlan_wmm_process_status(priv, body.rest());
    return true;
}

constexpr dlan_command_row rows[] = {
    {WLAN_CMD_TS_ADD, wlan_cmd_ts_add, wlan_ret_ts_add},
    {WLAN_CMD_TS_DELETE, wlan_cmd_ts_delete, wlan_ret_ts_delete},
    {WLAN_CMD_AC_LIFETIME, copy_record<4>, copy_answer<4>},
    {WLAN_CMD_PRIORITY_STATS, wlan_cmd_priority_stats, wlan_ret_priority_stats},
    {WLAN_CMD_TS_QUERY, copy_record<8>, copy_answer<8>},
    {WLAN_CMD_WMM_STATUS, build_status, answer_status},
};

// --- requests. Above each function stands what its request carries, with sizes in bytes.

// The request's value: qos_on (4 bytes).
int qos_request(dlan_priv_rec &priv, dlan_request_rec &request)
{
    wlan_data_state &data = wlan_data_of(priv);
    if (request.op == DLAN_SET)
        data.qos_on = request.get(dlan_first_value);
    else
        request.set(dlan_first_value, data.qos_on);
    return DLAN_DONE;
}

// The request's value: qos_info_byte (1 byte).
int qos_info_request(dlan_priv_rec &priv, dlan_request_rec &request)
{
    wlan_data_state &data = wlan_data_of(priv);
    if (request.op == DLAN_SET)
        data.qos_info_byte = static_cast<std::uint8_t>(request.get(dlan_first_value, 1));
    else
        request.set(dlan_first_value, data.qos_info_byte, 1);
    return DLAN_DONE;
}

// For each category: needs admission (1), the same again (1), is admitted (1), is closed (1).
int categories_request(dlan_priv_rec &priv, dlan_request_rec &request)
{
    std::size_t at = dlan_first_value;
    for (const auto &state : wlan_data_of(priv).wmm.ac_state)
        for (bool value :
             {state.needs_admission, state.needs_admission, state.is_admitted, state.is_blocked})
            request.set(at++, value, 1);
    return DLAN_DONE;
}

template <std::uint16_t code>
int record_request(dlan_priv_rec &priv, dlan_request_rec &request)
{
    return wlan_issue_command(
        priv,
        {.code = code,
         .data = request.bytes(dlan_first_value, request.payload.size() - dlan_first_value)},
        &request);
}

constexpr struct {
    wlan_request sub_id;
    int (*handle)(dlan_priv_rec &priv, dlan_request_rec &request);
} requests[] = {
    {WLAN_REQ_WMM_ENABLED, qos_request},
    {WLAN_REQ_QOS_INFO, qos_info_request},
    {WLAN_REQ_TS_ADD, record_request<WLAN_CMD_TS_ADD>},
    {WLAN_REQ_TS_DELETE, record_request<WLAN_CMD_TS_DELETE>},
    {WLAN_REQ_AC_LIFETIME, record_request<WLAN_CMD_AC_LIFETIME>},
    {WLAN_REQ_PRIORITY_STATS, record_request<WLAN_CMD_PRIORITY_STATS>},
    {WLAN_REQ_AC_STATUS, categories_request},
    {WLAN_REQ_TS_QUERY, record_request<WLAN_CMD_TS_QUERY>},
};

// --- what the module reports

// category (1) | is closed (1) | 2 bytes | needs admission (1) | is admitted (1)
void note_queue_status(wlan_wmm &wmm, byte_reader value)
{
    std::uint8_t category = value.u8();
    bool is_blocked = value.u8();
    value.skip(2);
    bool needs_admission = value.u8(), is_admitted = value.u8();
    if (!value.failed() && category < wlan_access_categories)
        wmm.ac_state[category] = {is_blocked, needs_admission, is_admitted};
}

// 12 bytes | category (1) | action (1) | token (1) | status (1) | TSPEC
void report_action_frame(dlan_priv_rec &priv, byte_reader value)
{
    constexpr std::uint8_t wmm_category = 17, add_answered = 1, deleted = 2;
    value.skip(12);
    std::uint8_t category = value.u8(), action = value.u8();
    value.skip(1);
    std::uint8_t status = value.u8();
    if (value.failed() || category != wmm_category)
        return;
    if (action == add_answered)
        wlan_wmm_report_tspec(priv, "ADDTS_RSP", value.rest(), status);
    if (action == deleted)
        wlan_wmm_report_tspec(priv, "DELTS_RX", value.rest(), status);
}

}  // namespace

std::span<const dlan_command_row> wlan_wmm_commands()
{
    return rows;
}

int wlan_wmm_request(dlan_priv_rec &priv, dlan_request_rec &request)
{
    for (const auto &row : requests)
        if (row.sub_id == request.sub_id())
            return row.handle(priv, request);
    return request.fail(DLAN_UNSUPPORTED);
}

void wlan_wmm_process_status(dlan_priv_rec &priv, byte_span tlvs)
{
    constexpr std::uint16_t queue_status = 0x0110, action_frame = 0x018C,
                            parameters = WIFI_ELEMENT_VENDOR;
    wlan_data_state &data = wlan_data_of(priv);
    byte_reader in{tlvs};
    while (in.left() > 3) {
        std::uint16_t type = in.le16();
        byte_reader value = in.nested(in.le16());
        if (in.failed())
            return;
        if (type == queue_status && data.qos_active)
            note_queue_status(data.wmm, value);
        if (type == action_frame)
            report_action_frame(priv, value);
        if (type == parameters) {
            if (data.qos_active)
                data.wmm.rank_access_categories(value.rest());
            wlan_raise_os_event(priv, DLAN_EVENT_WMM_CHANGED);
        }
    }
}

void wlan_wmm_append_info_tlv(byte_writer &out, const dlan_priv_rec &priv, const bss_entry &network)
{
    constexpr std::uint8_t information_subtype = 0, version = 1;
    constexpr std::uint16_t body_size = 7;
    byte_span element = network.vendor_element(WIFI_VENDOR_WMM);
    const wlan_data_state &data = wlan_data_of(priv);
    if (element.size() <= qos_info_place || (!data.qos_on && !wlan_uses_ht(network)))
        return;
    out.le16(WIFI_ELEMENT_VENDOR);
    out.le16(body_size);
    out.be32(WIFI_VENDOR_WMM);
    out.u8(information_subtype);
    out.u8(version);
    out.u8(element[qos_info_place] & knows_uapsd ? data.qos_info_byte : 0);
}
