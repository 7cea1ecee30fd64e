#include "common/debug/message_names.h"

#include <algorithm>
#include <iterator>

#include "common/debug/logger.h"

namespace {

constexpr logger_log_id_t log_id = logger_id(LOG_DPRINTF);
constexpr std::uint32_t MSG_LAST_MSG = 0x10000;

struct message_name {
    std::uint32_t message;
    const char *name;
};

// In ascending order.
constexpr message_name messages[] = {
    {1, "MSG_JOBSTART"},
    {2, "MSG_JOBEND"},
    {3, "MSG_JOBSHEETSTART"},
    {4, "MSG_JOBPAGESTART"},
    {5, "MSG_JOBPAGEEND"},
    {6, "MSG_JOBPLANESTART"},
    {7, "MSG_JOBPLANEEND"},
    {8, "MSG_JOBPLANEDATA"},
    {9, "MSG_PAGESTART"},
    {10, "MSG_START_NEXT_PAGE"},
    {11, "MSG_PAGE_PLANE_START"},
    {12, "MSG_PAGEPRESTART"},
    {13, "MSG_PAGEPRESTART_RSP"},
    {14, "MSG_PAGEDONE"},
    {16, "MSG_PAGEVIDEODONE"},
    {17, "MSG_PAGEDELIVERYDONE"},
    {19, "MSG_CREDITUPDATE"},
    {20, "MSG_STATUSUPDATE"},
    {21, "MSG_STATUSREQUEST"},
    {22, "MSG_ERRCLEAR"},
    {23, "MSG_USER_ERR_RECOVERY"},
    {24, "MSG_DISPLAY_STATUS"},
    {25, "MSG_OUT_OF_MEMORY"},
    {26, "MSG_RACE_ENGINE"},
    {27, "MSG_WAIT"},
    {28, "MSG_DISPLAY_MSG"},
    {29, "MSG_PRINT_STATUS_EVENT"},
    {31, "MSG_USER_INPUT"},
    {33, "MSG_JOBABORT"},
    {34, "MSG_PAPER_ADDED"},
    {35, "MSG_OUTPUT_BIN_CLEARED"},
    {36, "MSG_CONFIGPAGE"},
    {37, "MSG_ALIGNMENT_PAGE"},
    {38, "MSG_SUPPLY_STATUS"},
    {39, "MSG_CONTPRINT"},
    {40, "MSG_DEMOPAGE"},
    {45, "MSG_HTML_DATA"},
    {46, "MSG_CLEAN_PRINTER"},
    {47, "MSG_CLEAN_FINISHED"},
    {48, "MSG_MENUPAGE"},
    {49, "MSG_ERRORREPORT"},
    {50, "MSG_INTERNAL_PAGE"},
    {51, "MSG_DELAY_NOTIFY"},
    {52, "MSG_DELAY_SUBSCRIPTION"},
    {53, "MSG_UPDATE_DISPLAY"},
    {54, "MSG_RESTART_PAGE"},
    {55, "MSG_FORCE_STALL"},
    {56, "MSG_MDNS_EVENT"},
    {58, "MSG_BUTTON_WAKEUP"},
    {61, "MSG_ENGCMD"},
    {62, "MSG_WIRELESS_TEST_PAGE"},
    {63, "MSG_WIRELESS_UPDATE"},
    {64, "MSG_WIRELESS_START_SCAN"},
    {65, "MSG_WIRELESS_START_SCAN_FROM_WEB"},
    {66, "MSG_WIRELESS_ATTEMPT_REJOIN"},
    {69, "MSG_RESOURCES"},
    {70, "MSG_SCANJOBS"},
    {71, "MSG_STARTRECIPE"},
    {72, "MSG_FREERECIPE"},
    {73, "MSG_START_PARSE"},
    {74, "MSG_END_PARSE"},
    {76, "MSG_RTCALARM"},
    {77, "MSG_CALGRAPH"},
    {78, "MSG_ACKRECIPE"},
    {79, "MSG_NAKRECIPE"},
    {80, "MSG_STATUS_UNREGISTER"},
    {82, "MSG_CANCELJOB"},
    {83, "MSG_CANCELPAGE"},
    {84, "MSG_RESTARTPAGE"},
    {85, "MSG_RETRYPAGE"},
    {86, "MSG_PRINTONLINE"},
    {87, "MSG_TRAYCONFIG"},
    {88, "MSG_PRINTSYSSTATUS"},
    {89, "MSG_PRINTNUMPAGESUPDATE"},
    {90, "MSG_SCAN_JOBSTART"},
    {91, "MSG_SCAN_JOBEND"},
    {92, "MSG_SCAN_SHEETSTART"},
    {93, "MSG_SCAN_SHEETEND"},
    {94, "MSG_SCAN_PAGESTART"},
    {95, "MSG_SCAN_PAGEEND"},
    {96, "MSG_SCAN_PLANEDATA"},
    {97, "MSG_SCAN_SIZE"},
    {98, "MSG_SCAN_CAL"},
    {99, "MSG_SCAN_DEV_REQUEST"},
    {103, "MSG_COPY_CONTINUOUS"},
    {138, "MSG_COMPCMD"},
    {139, "MSG_DBGSTAT"},
    {140, "MSG_DBGSTATEVT"},
    {141, "MSG_SYSSTATUS_EVENT"},
    {142, "MSG_TIME_TO_END"},
    {143, "MSG_COMPRESSION"},
    {144, "MSG_CP_KEY_PRESSED"},
    {145, "MSG_CP_START_COPY"},
    {146, "MSG_CP_BLINK_LED"},
    {155, "MSG_JPEG_PAGE"},
    {156, "MSG_JPEG_THUMB"},
    {169, "MSG_UI_DISK_LOADING"},
    {170, "MSG_UI_DISK_INSERTED"},
    {171, "MSG_UI_DISK_REMOVED"},
    {174, "MSG_FREEIO"},
    {175, "MSG_UI_KEY_HELD"},
    {176, "MSG_UI_VIRTUAL_KEY_PRESSED"},
    {177, "MSG_UI_TIMER_EXPIRE"},
    {187, "MSG_USB_CONFIG"},
    {MSG_LAST_MSG, "MSG_LAST_MSG"},
};

constexpr const char *requests[] = {
    "SYS_REQUEST", "SYS_REQUSER", "SYS_START", "SYS_ACK",
    "SYS_RESUME",  "LOCAL_START", "LOCAL_ACK", "LOCAL_RESUME",
};

}  // namespace

const char *DecodeSysMsgEnum(std::uint32_t message)
{
    auto found = std::lower_bound(
        std::begin(messages), std::end(messages), message,
        [](const message_name &entry, std::uint32_t wanted) { return entry.message < wanted; });
    if (found != std::end(messages) && found->message == message)
        return found->name;
    LOG_LINE(log_id, LOG_INFO,
             "DecodeSysMsgEnum: enum=0x%X=%d out of range: MSG_LAST_MSG=0x%X=%d\n", message,
             message, MSG_LAST_MSG, MSG_LAST_MSG);
    return "*** Unrecognized AGMSG";
}

const char *DecodeSysRequestEnum(std::uint32_t request)
{
    std::uint32_t kind = request & 0xFF;
    return kind < std::size(requests) ? requests[kind] : "*** Unrecognized DOACTION";
}
