// printer_mib.cpp: the Host Resources MIB (RFC 2790), the Printer MIB (RFC 3805), the device id of
// the Port Monitor MIB (PWG 5107.1), and the maker's subtree. Tables and columns have the numbers
// that they have there.
#include <algorithm>

#include "common/base/memory/memory.h"
#include "common/pages/media/media.h"
#include "common/pages/status/print_status.h"
#include "common/print/toner/consumables.h"
#include "common/services/snmp/mib.h"
#include "common/settings/oid/oid_names.h"

namespace {

// The indexes of tables that have a row for each device, or for each part of a device.
const snmp_oid device{1}, first_part{1, 1};
constexpr int only_row = 1;  // of the table that a column refers to

// Units, and levels that aren't known exactly.
constexpr int micrometres = 4, sheets = 8, impressions = 7, percent = 19;
// RFC 3805 gives negative levels a meaning of their own: -2 is unknown, and -3 says that at least
// one unit is left. A real level is 0 or more.
constexpr int unknown = -2, some_remaining = -3;
constexpr int tray_capacity = 500;  // also of the output bin; smjob_config.cpp has both as texts

// --- conditions

// PrtAlertGroupTC
enum class unit : std::uint8_t {
    general = 5,
    cover = 6,
    input = 8,
    marker = 10,
    supplies = 11,
    media_path = 13
};

// PrtAlertCodeTC
enum alert_code : int {
    cover_open = 3,
    jam = 8,
    subunit_missing = 9,
    subunit_unrecoverable_failure = 30,
    input_media_supply_empty = 808,
    input_media_change_request = 809,
    marker_toner_empty = 1101,
    marker_toner_almost_empty = 1104,
};

// The bits of hrPrinterDetectedErrorState.
enum error_bit : std::uint16_t {
    // RFC 2790 counts the bits from the top of the first octet: bit 1, no paper, is 0x40 there and
    // so 0x4000 here. read_host_resources() sends the high byte first, so the bits of "Paper out",
    // 0x4004, go out as the octets 40 and 04 in hexadecimal.
    no_paper = 0x4000,
    low_toner = 0x2000,
    no_toner = 0x1000,
    door_open = 0x0800,
    jammed = 0x0400,
    service_requested = 0x0100,
    marker_supply_missing = 0x0020,
    input_tray_empty = 0x0004,
};

// note_conditions() tests each condition and gathers its bits and gravity; status_of() and
// read_alerts() then use the other fields for those that hold.
struct condition {
    // Gets the one status that note_conditions() has read, so the rows that look at it judge the
    // same moment.
    bool (*holds)(print_status status);
    bool is_critical;  // printing has stopped
    unit where;
    alert_code code;
    // May be several bits, or 0 when the condition sets none, as for turning the paper over.
    std::uint16_t error_bits;
    const char *description;
};

// The class alone isn't enough: printing must also have stopped, which is what is_critical says of
// each row that uses this test.
template <print_status_class wanted>
bool is_of_class(print_status status)
{
    return print_status_class_of(status) == wanted && print_status_is_stopped(status);
}

// Ignores the print status and asks for the cartridge's own, so a cartridge condition can hold at
// the same time as a jam or an open cover.
template <consumable_status_t wanted>
bool cartridge_is(print_status)
{
    return consumable_get_status(toner_cartridge) == wanted;
}

// An empty tray is only a warning as long as the printer isn't waiting for paper. At
// status_paper_out this gives false, which leaves that status to the critical "Paper out" row.
bool tray_is_empty_unneeded(print_status status)
{
    return !print_tray_has_paper() && status != status_paper_out;
}

// A condition's position here is also its position in history.alerts. Several can hold at once.
// The order of the rows doesn't decide the order of the alerts in prtAlertTable, which goes by
// their index.
constexpr condition conditions[] = {
    {is_of_class<status_class_cover>, true, unit::cover, cover_open, door_open, "Cover open"},
    {is_of_class<status_class_jam>, true, unit::media_path, jam, jammed, "Paper jam"},
    {is_of_class<status_class_paper_out>, true, unit::input, input_media_supply_empty,
     no_paper | input_tray_empty, "Paper out"},
    {tray_is_empty_unneeded, false, unit::input, input_media_supply_empty, input_tray_empty,
     "Tray empty"},
    {is_of_class<status_class_prompt>, true, unit::input, input_media_change_request, 0,
     "Turn the paper over"},
    {cartridge_is<CONSUMABLE_STATUS_MISSING>, true, unit::supplies, subunit_missing,
     marker_supply_missing, "No cartridge"},
    {cartridge_is<CONSUMABLE_STATUS_MISMATCH>, true, unit::supplies, subunit_missing,
     marker_supply_missing, "Wrong cartridge"},
    {cartridge_is<CONSUMABLE_STATUS_OUT>, true, unit::supplies, marker_toner_empty, no_toner,
     "Toner empty"},
    {cartridge_is<CONSUMABLE_STATUS_LOW>, false, unit::supplies, marker_toner_almost_empty,
     low_toner, "Toner low"},
    {[](print_status status) { return print_status_is_fatal(status); }, true, unit::marker,
     subunit_unrecoverable_failure, service_requested, "Engine failure"},
};

// One unbroken spell of a condition, from the call of note_conditions() that first finds it to the
// call that finds it gone.
struct alert {
    std::uint32_t index = 0;  // 0: the condition doesn't hold
    std::uint32_t since = 0;  // as mib_up_time() counts
};

// Outlives the requests, so that note_conditions() can tell a new condition from one that it has
// already counted. It starts at zero: nothing holds and nothing has been counted.
struct {
    alert alerts[std::size(conditions)];
    // Also the last alert index given out, so it must not be set back while the program runs.
    std::uint32_t all_events = 0;
    std::uint32_t critical_events = 0;
} history;

// What one call of note_conditions() found. has_warning and is_down can both be true; the code
// that turns them into a device state must look at is_down first.
struct printer_state {
    print_status status;
    std::uint16_t error_bits = 0;
    bool has_warning = false;
    bool is_down = false;
};

// An alert keeps its index for as long as its condition holds, and no index is used twice.
printer_state note_conditions()
{
    printer_state state{pec_get_current_printstatus()};
    for (std::size_t i = 0; i < std::size(conditions); ++i) {
        const condition &each = conditions[i];
        if (!each.holds(state.status)) {
            // Going back to index 0 makes the condition a new event, with a new index, if it
            // returns.
            history.alerts[i] = {};
            continue;
        }
        // Counts only the change from not holding to holding. If a jam is the first event, it gets
        // index 1 and keeps it through later calls. If it clears and comes back with no other
        // event between, it gets index 2, and both counts stand at 2.
        if (history.alerts[i].index == 0) {
            // The time is that of the call that first finds the condition. The count is raised
            // before use, so the first index is 1 and 0 stays free to mean none.
            history.alerts[i] = {++history.all_events, mib_up_time()};
            if (each.is_critical)
                ++history.critical_events;
        }
        state.error_bits |= each.error_bits;
        if (each.is_critical)
            state.is_down = true;
        else
            state.has_warning = true;
    }
    return state;
}

// PrtSubUnitStatusTC: a sum of these.
constexpr int available_and_idle = 0, broken = 3, non_critical_alerts = 8, critical_alerts = 16;

// Looks only at history, so note_conditions() must have run before. A warning alone gives 8, a
// critical alert gives 3 + 16 = 19, and both together give 27. The parts are joined as bits, so
// two critical alerts in one unit still give 19.
int status_of(unit where)
{
    int status = available_and_idle;
    for (std::size_t i = 0; i < std::size(conditions); ++i) {
        if (history.alerts[i].index != 0 && conditions[i].where == where)
            status |= conditions[i].is_critical ? broken | critical_alerts : non_critical_alerts;
    }
    return status;
}

// --- host resources

int hr_printer_status(const printer_state &state)
{
    constexpr int other = 1, idle = 3, printing = 4, warming_up = 5;
    // Tested before the status, because is_down can come from a cartridge condition, which the
    // status class needn't show.
    if (state.is_down)
        return other;
    print_status_class kind = print_status_class_of(state.status);
    return kind == status_class_printing     ? printing
           : kind == status_class_warming_up ? warming_up
                                             : idle;
}

void read_host_resources(mib_writer &out)
{
    constexpr int running = 2, warning = 3, down = 5, kib = 1024;
    const snmp_oid ram_type{1, 3, 6, 1, 2, 1, 25, 2, 1, 2},
        printer_type{1, 3, 6, 1, 2, 1, 25, 3, 1, 5}, no_product_id{0, 0};
    // Must come before the device row, which shows history.critical_events. When read_printer()
    // notes the conditions again for the same response, those that still hold keep their index and
    // aren't counted twice.
    printer_state state = note_conditions();
    // hrSystemUptime and hrMemorySize
    out.scalars({1}, {{1, mib_ticks(mib_up_time())}});
    // The setting is in megabytes and the object in KiB: 64 becomes 65536.
    out.scalars({2}, {{2, oid_number(OID_MEMORY_TOTAL_SIZE_IN_MBYTES) * kib}});
    // hrStorageTable
    out.row({2, 3, 1}, {1},
            {{1, 1},
             {2, mib_object_id(ram_type)},
             {3, "RAM"},
             {4, kib},
             {5, mem_get_total_size() / kib},
             {6, (mem_get_total_size() - mem_get_free_size()) / kib}});
    // hrDeviceTable
    out.row({3, 2, 1}, device,
            {{1, 1},
             {2, mib_object_id(printer_type)},
             {3, oid_text(OID_SM_MAKE_AND_MODEL)},
             {4, mib_object_id(no_product_id)},
             {5, state.is_down       ? down
                 : state.has_warning ? warning
                                     : running},
             {6, mib_counter(history.critical_events)}});
    // hrPrinterTable
    out.row({3, 5, 1}, device,
            {{1, hr_printer_status(state)},
             {2, std::string{static_cast<char>(state.error_bits >> 8),
                             static_cast<char>(state.error_bits)}}});
}

// --- the Printer MIB

void read_general(mib_writer &out, const printer_state &state)
{
    // 106 is the number that IANA gives to UTF-8 in its list of character sets.
    constexpr int not_resetting = 3, open = 3, closed = 4, utf8 = 106;
    // prtGeneralTable
    out.row({5, 1, 1}, device,
            {{2, only_row},
             {3, not_resetting},
             {16, oid_text(OID_SM_PRINTER_NAME)},
             {17, oid_text(OID_PLATFORM_PRODUCT_SERIAL_NUM)},
             {18, mib_counter(history.critical_events)},
             {19, mib_counter(history.all_events)}});
    // prtCoverTable
    out.row({6, 1, 1}, first_part,
            {{2, "Cover"}, {3, state.error_bits & door_open ? open : closed}});
    // prtLocalizationTable
    out.row({7, 1, 1}, first_part, {{2, "en"}, {3, "US"}, {4, utf8}});
    // prtConsoleDisplayBufferTable
    out.row({16, 5, 1}, first_part, {{2, std::string{print_status_text(state.status)}}});
}

// The tray tells only whether it has paper, so its level is either 0 or some_remaining, not a
// number of sheets. The states of the tray and the paper path come from history, which must be up
// to date.
void read_paper_path(mib_writer &out)
{
    // The media path's speed is in sheets an hour, hence the pages per minute times 60: 20 pages a
    // minute make 1200 sheets, as simplex printing puts one page on each.
    constexpr int removable_tray = 3, fixed_bin = 4, face_down = 4, sheets_per_hour = 8,
                  simplex = 5;
    // Turns the table's dimensions into the micrometres that column 3 declares: a height of 29700
    // units becomes 297000, the 297 mm of A4.
    constexpr std::uint32_t micrometres_per_unit = 10;  // of media.h
    std::uint32_t size = oid_number(OID_PRINT_DEFAULT_MEDIA_SIZE), width = 0, height = 0;
    // The height goes out as the size along the feed, in column 4, and the width as the size
    // across it, in column 5. Both start at 0, so they have a value whatever the lookup does.
    media_size_table_get_dims(size, &width, &height);
    // prtInputTable
    out.row({8, 2, 1}, first_part,
            {{2, removable_tray},
             {3, micrometres},
             {4, height * micrometres_per_unit},
             {5, width * micrometres_per_unit},
             {8, sheets},
             {9, tray_capacity},
             {10, print_tray_has_paper() ? some_remaining : 0},
             {11, status_of(unit::input)},
             {12, std::string{media_size_name(size)}},
             {13, "Tray 1"}});
    // prtOutputTable
    out.row({9, 2, 1}, first_part,
            {{2, fixed_bin},
             {3, sheets},
             {4, tray_capacity},
             {5, some_remaining},
             {6, available_and_idle},
             {7, "Output bin"},
             {20, face_down}});
    // prtMediaPathTable
    out.row({13, 4, 1}, first_part,
            {{2, sheets_per_hour},
             {3, micrometres},
             {4, oid_number(OID_SM_PAGES_PER_MINUTE) * 60},
             {9, simplex},
             {10, "Simplex"},
             {11, status_of(unit::media_path)}});
}

// The marker's state takes in its supplies: column 15 joins the bits of both units, so low toner
// (8) together with an engine failure (19) gives 27.
void read_marker(mib_writer &out)
{
    // The supply is measured in percent with a capacity of 100, so the percentage remaining can go
    // out as the level without conversion.
    constexpr int laser = 4, ten_thousandths_of_inches = 3, consumed = 3, toner = 3, process = 3,
                  tonal_levels = 4, process_colorants = 1, spot_colorants = 0, full = 100;
    consumable_status_t cartridge = consumable_get_status(toner_cartridge);
    // The percentage is used only in these three states. For a missing or mismatched cartridge, or
    // another state, the level goes out as unknown, -2, and not as 0, which would say that the
    // toner is used up.
    bool has_level = cartridge == CONSUMABLE_STATUS_OK || cartridge == CONSUMABLE_STATUS_LOW ||
                     cartridge == CONSUMABLE_STATUS_OUT;
    // prtMarkerTable
    out.row({10, 2, 1}, first_part,
            {{2, laser},
             {3, impressions},
             {4, mib_counter(oid_number(OID_PRINT_TOTAL_PAGE_COUNT))},
             {6, process_colorants},
             {7, spot_colorants},
             {8, ten_thousandths_of_inches},
             {9, print_dots_per_inch},
             {10, print_dots_per_inch},
             {15, status_of(unit::marker) | status_of(unit::supplies)}});
    // prtMarkerSuppliesTable
    out.row({11, 1, 1}, first_part,
            {{2, only_row},
             {3, only_row},
             {4, consumed},
             {5, toner},
             {6, "Black toner " + oid_text(OID_CONSUMABLE_MODEL_NAME)},
             {7, percent},
             {8, full},
             {9, has_level ? static_cast<int>(consumable_get_percent_remaining(toner_cartridge))
                           : unknown}});
    // prtMarkerColorantTable
    out.row({12, 1, 1}, first_part, {{2, only_row}, {3, process}, {4, "black"}, {5, tonal_levels}});
}

// A channel that is switched off keeps its row and shows that it accepts no data. The indexes
// therefore stay the same when a setting changes: 1 for port 9100, 2 for LPD and 3 for IPP.
void read_channels(mib_writer &out)
{
    constexpr int accepts_data = 3, accepts_no_data = 4, unknown_status = 5;
    constexpr int port_9100 = 11, lpd_server = 8, ipp = 44;  // PrtChannelTypeTC
    // The order here sets the channel indexes, so a new channel belongs at the end if the present
    // ones are to keep theirs.
    constexpr struct {
        int type;
        oid_t its_switch;
    } channels[] = {{port_9100, OID_NETWORK_RAW_ENABLED},
                    {lpd_server, OID_NETWORK_LPD_ENABLED},
                    {ipp, OID_NETWORK_IPP_ENABLED}};
    std::uint32_t index = 0;
    for (auto [type, its_switch] : channels) {
        bool is_on = oid_number(its_switch) != 0;
        // prtChannelTable
        out.row({14, 1, 1}, {1, ++index},
                {{2, type},
                 {6, is_on ? accepts_data : accepts_no_data},
                 {7, only_row},
                 {8, is_on ? available_and_idle : unknown_status}});
    }
}

// The index is the device and then the alert's own index, so a walk gives the oldest alert first,
// whatever its place in conditions: low toner with index 3 comes before a jam with index 4. An
// alert is gone from the table once note_conditions() finds that its condition has ended.
void read_alerts(mib_writer &out)
{
    constexpr int critical = 3, warning_while_it_holds = 5, untrained = 3, field_service = 5;
    // prtAlertTable
    for (std::size_t i = 0; i < std::size(conditions); ++i) {
        const condition &each = conditions[i];
        auto [index, since] = history.alerts[i];
        if (index != 0)
            out.row({18, 1, 1}, {1, index},
                    {{1, index},
                     {2, each.is_critical ? critical : warning_while_it_holds},
                     {3, each.error_bits & service_requested ? field_service : untrained},
                     {4, static_cast<int>(each.where)},
                     {5, only_row},
                     {6, unknown},
                     {7, each.code},
                     {8, std::string{each.description}},
                     {9, mib_ticks(since)}});
    }
}

void read_printer(mib_writer &out)
{
    // The conditions are noted before read_general() begins. This must stay the first step, since
    // the calls below take unit states and alerts from history.
    read_general(out, note_conditions());
    read_paper_path(out);
    read_marker(out);
    read_channels(out);
    read_alerts(out);
}

// Shares the index device with hrDeviceTable, so row 1 means the same printer in both.
void read_port_monitor(mib_writer &out)
{
    // ppmPrinterTable
    out.row({2, 1, 1}, device,
            {{2, oid_text(OID_SM_PRINTER_NAME)}, {3, oid_text(OID_PLATFORM_1284_STRING)}});
}

// --- the maker's subtree: each of these OIDs, by the module and the item in its number

// A fixed list, since other OIDs hold passwords.
constexpr oid_t shown_oids[] = {
    OID_PRINT_TOTAL_PAGE_COUNT,
    OID_PRINT_A5_PAGE_COUNT,
    OID_PRINT_A4_LETTER_PAGE_COUNT,
    OID_PRINT_LEGAL_FOLIO_PAGE_COUNT,
    OID_PRINT_B5_EXECUTIVE_PAGE_COUNT,
    OID_PRINT_OTHER_PAGE_COUNT,
    OID_PRINT_STATUS_TEXT,
    OID_NETWORK_MAC_ADDRESS,
    OID_NETWORK_HOST_NAME,
    OID_NETWORK_BONJOUR_SERVICE_NAME,
    OID_PLATFORM_PRINT_NAME_STRING,
    OID_PLATFORM_PRODUCT_SERIAL_NUM,
    OID_PLATFORM_FW_VERSION,
    OID_PLATFORM_1284_STRING,
    OID_PLATFORM_SLEEP_DELAY,
    OID_CONSUMABLE_MODEL_NAME,
    OID_CONSUMABLE_PERCENT_REMAINING,
    OID_CONSUMABLE_TOTAL_PAGES_PRINTED,
};

// Each OID becomes a scalar named by its module, its item and 0: an OID of 0x00031200 would be at
// 3.18.0 below the root. The highest and lowest bytes are dropped, so two entries of shown_oids
// must not differ in those alone, or the later would replace the earlier.
void read_enterprise(mib_writer &out)
{
    for (oid_t oid : shown_oids) {
        // Numbers go out as gauges, which are unsigned like the settings. An entry of another type
        // is fetched with oid_text(), so a new one must be of a type that can be shown as text.
        bool is_number = oid_get_type(oid) == OID_TYPE_UINT32;
        out.scalars({oid >> 16 & 0xFF},
                    {{oid >> 8 & 0xFF, is_number ? mib_value{mib_gauge(oid_number(oid))}
                                                 : mib_value{oid_text(oid)}}});
    }
}

}  // namespace

std::vector<mib_group> printer_groups(std::uint32_t enterprise)
{
    std::vector<mib_group> groups{{{1, 3, 6, 1, 2, 1, 25}, read_host_resources},
                                  {{1, 3, 6, 1, 2, 1, 43}, read_printer},
                                  {{1, 3, 6, 1, 4, 1, 2699, 1, 2, 1}, read_port_monitor},
                                  {{1, 3, 6, 1, 4, 1, enterprise, 1}, read_enterprise}};
    // mib_view::get_next() needs ascending roots, and the place of the maker's subtree depends on
    // its number: 1000 would sort before 2699, and 5000 after it. All these roots come after those
    // of mib2_groups(), so a joined list must have these groups last.
    std::ranges::sort(groups, {}, &mib_group::root);
    return groups;
}
