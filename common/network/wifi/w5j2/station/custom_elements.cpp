// custom_elements.cpp: elements that the module adds to management frames, in numbered slots. Each
// interface has its own table, but a number belongs to one of them only.
//
//     request: its number (4) | type (2) | length of all entries (2)
//              | slot, frames, length (2 each), elements | ...
//
// `frames` is the frame_mask of a custom_ie_entry. An entry with frames puts its elements into its
// slot, or, with CUSTOM_IE_AUTO_INDEX, adds them to a slot that the driver chooses. One without
// frames removes its elements from its slot, or from all; without elements, it empties its slot.
#include <algorithm>
#include <utility>

#include "common/network/wifi/w5j2/station/station_parts.h"

namespace {

constexpr std::size_t most_slots = 16, longest_elements = 256;
constexpr std::size_t list_at = 4, length_at = 6, entries_at = 8;  // in the request

struct ie_slot {
    std::uint16_t frame_mask = 0;
    std::vector<std::uint8_t> elements;

    bool is_used() const { return frame_mask != 0 && !elements.empty(); }
};
using ie_table = std::array<ie_slot, most_slots>;
ie_table tables[dlan_interfaces];

// One entry of a request.
struct ie_change {
    std::uint16_t index, frame_mask;
    byte_span elements;
};

std::size_t slot_count()
{
    return std::min<std::size_t>(dlan_adapter.max_custom_ie_index, most_slots);
}

bool wlan_custom_ie_index_in_use(const dlan_priv_rec &priv, std::size_t index)
{
    for (const dlan_priv_rec &other : dlan_adapter.ifaces)
        if (&other != &priv && tables[other.if_index][index].is_used())
            return true;
    return false;
}

// A slot for the same frames with room, or a free one. Elements for all frames don't share theirs.
std::optional<std::size_t> wlan_custom_ie_find_slot(const dlan_priv_rec &priv,
                                                    const ie_change &change)
{
    const ie_table &table = tables[priv.if_index];
    for (std::size_t i = 0; i < slot_count(); ++i)
        if (table[i].frame_mask == change.frame_mask && change.frame_mask != dlan_all_frames &&
            table[i].elements.size() + change.elements.size() <= longest_elements)
            return i;
    for (std::size_t i = 0; i < slot_count(); ++i)
        if (table[i].elements.empty() && !wlan_custom_ie_index_in_use(priv, i))
            return i;
    return std::nullopt;
}

// Whether a slot for the same frames holds these elements. One that holds only the first of them
// counts, too: the others are then not added.
bool is_there_already(const ie_table &table, const ie_change &change)
{
    return std::ranges::any_of(table, [&](const ie_slot &slot) {
        return slot.is_used() && slot.frame_mask == change.frame_mask &&
               change.elements.size() >= slot.elements.size() &&
               std::ranges::equal(slot.elements, change.elements.first(slot.elements.size()));
    });
}

// Removes all occurrences. Returns whether there was one.
bool wlan_custom_ie_remove_data(ie_slot &slot, byte_span elements)
{
    bool was_found = false;
    while (!elements.empty()) {
        auto found = std::search(slot.elements.begin(), slot.elements.end(), elements.begin(),
                                 elements.end());
        if (found == slot.elements.end())
            break;
        slot.elements.erase(found, found + static_cast<std::ptrdiff_t>(elements.size()));
        was_found = true;
    }
    return was_found;
}

// Returns the slots that have changed, as bits; nothing when the change isn't possible.
std::optional<std::uint32_t> apply(dlan_priv_rec &priv, const ie_change &change)
{
    ie_table &table = tables[priv.if_index];
    bool is_removal = change.frame_mask == 0 && !change.elements.empty();
    if (change.index != CUSTOM_IE_AUTO_INDEX) {
        if (is_removal)
            wlan_custom_ie_remove_data(table[change.index], change.elements);
        else if (wlan_custom_ie_index_in_use(priv, change.index))
            return std::nullopt;
        else
            table[change.index] = {change.frame_mask,
                                   {change.elements.begin(), change.elements.end()}};
        return 1u << change.index;
    }
    if (change.frame_mask == 0) {
        std::uint32_t changed = 0;
        for (std::size_t i = 0; i < slot_count(); ++i)
            if (wlan_custom_ie_remove_data(table[i], change.elements))
                changed |= 1u << i;
        return changed ? std::optional{changed} : std::nullopt;
    }
    if (is_there_already(table, change))
        return 0;
    std::optional<std::size_t> index = wlan_custom_ie_find_slot(priv, change);
    if (!index)
        return std::nullopt;
    ie_slot &slot = table[*index];
    slot.frame_mask = change.frame_mask;
    slot.elements.insert(slot.elements.end(), change.elements.begin(), change.elements.end());
    return 1u << *index;
}

// Nothing for an entry that is cut off.
std::optional<ie_change> read_change(byte_reader &in)
{
    ie_change change{.index = in.le16(), .frame_mask = in.le16()};
    std::uint16_t length = in.le16();
    if (in.left() < length)
        WIFI_LOG(LOG_WARNING,
                 "\nwlan_misc_ioctl_custom_ie_list: ERROR ioctl_len 0x%X < (ie_data->ie_length + "
                 "DLAN_CUSTOM_IE_HDR_SIZE) 0x%X\n\n",
                 in.left() + DLAN_CUSTOM_IE_HDR_SIZE, length + DLAN_CUSTOM_IE_HDR_SIZE);
    change.elements = in.bytes(length);
    if (in.failed())
        return std::nullopt;
    return change;
}

// Entries with the slots' whole contents, for the request's answer and for the module.
void write_slots(const ie_table &table, std::uint32_t slots, byte_writer &out)
{
    for (std::uint16_t i = 0; i < most_slots; ++i)
        if (slots >> i & 1)
            dlan_append_custom_ie(out, i, table[i].frame_mask, table[i].elements);
}

// Sends the list that stands in the request. Returns a dlan_status.
int send_list(dlan_priv_rec &priv, dlan_request_rec &request, std::uint16_t action)
{
    std::size_t size = entries_at - list_at + request.get(length_at, 2);
    return wlan_issue_command(
        priv,
        {.code = priv.is_station() ? WLAN_CMD_MGMT_IE_LIST : WLAN_CMD_UAP_SYS_CONFIGURE,
         .action = action,
         .sub_id = request.sub_id(),
         .data = request.bytes(list_at, size)},
        &request);
}

// --- the station's command: action (2), and the list

bool wlan_cmd_mgmt_ie_list(dlan_priv_rec &, const dlan_command_order &order, byte_writer &body)
{
    body.le16(order.action);
    body.bytes(order.data);
    return true;
}

bool wlan_resp_mgmt_ie_list(dlan_priv_rec &, byte_reader body, dlan_request_rec *request)
{
    if (body.le16() == dlan_action_set || !request)
        return true;
    byte_span list = body.rest();
    std::span<std::uint8_t> room = request->bytes(list_at, list.size());
    std::copy_n(list.begin(), room.size(), room.begin());
    return true;
}

constexpr dlan_command_row rows[] = {
    {WLAN_CMD_MGMT_IE_LIST, wlan_cmd_mgmt_ie_list, wlan_resp_mgmt_ie_list}};

// --- requests

// Returns the slots that have changed, as bits; nothing when one of the changes isn't possible.
std::optional<std::uint32_t> apply_all(dlan_priv_rec &priv, byte_reader wanted,
                                       dlan_request_rec &request)
{
    std::uint32_t changed = 0;
    while (wanted.left() >= DLAN_CUSTOM_IE_HDR_SIZE) {
        std::optional<ie_change> change = read_change(wanted);
        if (!change)
            break;  // the entries before it count
        if (change->elements.size() > longest_elements ||
            (change->index != CUSTOM_IE_AUTO_INDEX && change->index >= slot_count()))
            return std::nullopt;
        std::optional<std::uint32_t> slots = apply(priv, *change);
        if (!slots) {
            request.fail(DLAN_ELEMENT_REFUSED);
            return std::nullopt;
        }
        changed |= *slots;
    }
    return changed;
}

// Puts these slots into the request, and sends them. Returns a dlan_status.
int send_slots(dlan_priv_rec &priv, std::uint32_t slots, dlan_request_rec &request)
{
    if (slots == 0)
        return DLAN_DONE;
    byte_writer out{request.bytes(entries_at, request.payload.size())};
    write_slots(tables[priv.if_index], slots, out);
    request.set(length_at, static_cast<std::uint32_t>(out.size()), 2);
    request.op = DLAN_SET;
    return out.failed() ? DLAN_FAILED : send_list(priv, request, dlan_action_set);
}

}  // namespace

std::span<const dlan_command_row> wlan_custom_element_commands()
{
    return rows;
}

void wlan_custom_elements_reset(const dlan_priv_rec &priv)
{
    tables[priv.if_index] = {};
}

int wlan_misc_ioctl_custom_ie_list(dlan_priv_rec &priv, dlan_request_rec &request)
{
    constexpr std::size_t only_a_slot = 2;
    std::size_t length = request.get(length_at, 2);
    if (length == 0 || length == only_a_slot) {  // asks for what the module has
        request.op = DLAN_GET;
        return send_list(priv, request, dlan_action_get);
    }
    std::span<std::uint8_t> room = request.bytes(entries_at, length);
    std::vector<std::uint8_t> wanted{room.begin(), room.end()};
    ie_table before = tables[priv.if_index];
    std::optional<std::uint32_t> changed = apply_all(priv, byte_reader{wanted}, request);
    int status = changed ? send_slots(priv, *changed, request) : DLAN_FAILED;
    if (status == DLAN_FAILED)
        tables[priv.if_index] = std::move(before);
    return status;
}
