#include "common/panel/status/status_display.h"

#include <algorithm>
#include <cstdio>
#include <iterator>

#include "common/panel/panel_log.h"
#include "common/panel/system_interface/ui_sys_scan.h"
#include "common/panel/texts/panel_texts.h"
#include "common/system/pipes/connect_mgr.h"

namespace {

using enum panel_text;
constexpr panel_text nothing = panel_text::count;

// A range of states shows one text, or with `last_top` those from `top` to there, one for each.
struct status_text {
    panel_word module;
    panel_word first;
    panel_word last;
    panel_text top;
    panel_text bottom = nothing;
    panel_text last_top = top;
};

constexpr status_text errors[] = {
    {word_print, word_paper_out, word_paper_out_all, paper_empty},
    {word_print, word_door_open, word_rear_door_open, close_cover},
    {word_print, word_paper_jam, word_paper_jam, middle_jam},
    {word_print, word_paper_jam_input, word_paper_jam_input, feed_jam, restart_start},
    {word_print, word_paper_jam_output, word_paper_jam_output, paper_jam},
    {word_print, word_toner_mismatch, word_toner_mismatch, cartridge_error},
    {word_print, word_no_toner, word_no_toner, no_cartridge},
    {word_print, word_toner_life_end, word_toner_life_end, toner_life_end},
    {word_print, word_middle_jam_not_clean, word_middle_jam_not_clean, middle_jam},
    {word_print, word_output_jam_not_clean, word_output_jam_not_clean, paper_jam},
    {word_print, word_middle_jam_1, word_middle_jam_5, middle_jam},
    {word_print, word_middle_jam_6, word_print_step_too_short, middle_jam},
    {word_print, word_printer_internal_err_00, word_printer_internal_err_13, printer_error_00,
     service_call, printer_error_13},
    {word_print, word_engine_param_err, word_engine_param_sys_err, printer_error_14, service_call,
     printer_error_16},
    {word_scan, word_paper_jam, word_paper_jam, adf_paper_jam},
    {word_scan, word_miss_pick, word_miss_pick, adf_feed_failure},
    {word_scan, word_ADF_cover_open, word_ADF_cover_open, close_adf_cover},
    {word_scan, word_scan_fail, word_scan_fail, scan_failed},
    {word_scan, word_communication_err_21, word_communication_err_27, comm_error_21, cancel_ok,
     comm_error_27},
    {word_scan, word_memory_full, word_memory_full, memory_error},
    {word_scan, word_file_aborted, word_send_file_failed, scanned_file_error, nothing,
     file_transfer_failed},
    {word_scan, word_scanner_error_11, word_scanner_error_16, scanner_error_11, service_call,
     scanner_error_16},
};

// Fails when somebody has put a text between those of a row in panel_text_list.inc.
static_assert(std::ranges::all_of(errors, [](const status_text &each) {
    return each.last_top == each.top ||
           static_cast<int>(each.last_top) - static_cast<int>(each.top) == each.last - each.first;
}));

constexpr status_text prompts[] = {
    {word_scan, word_scan_next_page, word_scan_next_page, scan_next_start, end_scan_ok},
    {word_scan, word_memory_low, word_memory_low, low_memory_ok, job_cancelled},
    {word_scan, word_email_size_over_server_limit, word_email_size_over_server_limit,
     mail_size_exceeds, server_limit_ok},
    {word_scan, word_ADF_paper_out, word_ADF_paper_out, adf_paper_empty},
    {word_copy, word_memory_low, word_memory_low, low_memory},
    {word_print, word_manual_duplex, word_manual_duplex, back_side_ok},
    {word_system, word_device_busy_copy_later, word_device_busy_copy_later, system_busy},
};

template <std::size_t count>
const status_text *find(const status_text (&table)[count], const ui_status_rec &status)
{
    auto found = std::ranges::find_if(table, [&](const status_text &each) {
        return status.M == each.module && status.sts >= each.first && status.sts <= each.last;
    });
    return found != std::end(table) ? found : nullptr;
}

const char *get_text(panel_text which)
{
    return which != nothing ? panel_text_get(which) : "";
}

status_screen make_screen(panel_text top, panel_text bottom)
{
    status_screen screen{.bottom = get_text(bottom)};
    std::snprintf(screen.top.data(), screen.top.size(), "%s", get_text(top));
    return screen;
}

panel_text top_text(const status_text &shown, panel_word state)
{
    if (shown.last_top == shown.top)
        return shown.top;
    return static_cast<panel_text>(static_cast<int>(shown.top) + state - shown.first);
}

// The scanner reports error 21 for every kind of connection. The number on the display tells which
// it is.
panel_text choose_communication_error()
{
    switch (ui_app_status_ioport_get()) {
    case port_usb:
        return comm_error_25;
    case port_network:
        return comm_error_26;
    case port_wifi:
        return comm_error_27;
    default:
        return comm_error_21;
    }
}

status_screen describe_unknown(const ui_status_rec &status)
{
    constexpr int number_column = 12;
    LOG_LINE(panel_log_id, LOG_NOTICE, "err_stsdisp: unknow priority 1 err,M:%d,status:%d\n",
             status.M, status.sts);
    status_screen screen = make_screen(nothing, status.msgT == MSG_FATAL ? service_call : nothing);
    const char *text = get_text(unknown_error);
    int blanks = std::max(1, number_column - static_cast<int>(panel_text_cells(text)));
    std::snprintf(screen.top.data(), screen.top.size(), "%s%*s%03d", text, blanks, "",
                  status.sts % 1000);
    return screen;
}

}  // namespace

status_screen err_stsdisp(const ui_status_rec &status)
{
    const status_text *shown = find(errors, status);
    if (!shown)
        return describe_unknown(status);
    LOG_LINE(panel_log_id, LOG_NOTICE, "err_stsdisp: %s,status:%d\n", panel_word_text(status.sts),
             status.sts);
    if (status.sts == word_communication_err_21 && !ui_sys_scan_wsd_running())
        return make_screen(choose_communication_error(), shown->bottom);
    return make_screen(top_text(*shown, status.sts), shown->bottom);
}

status_screen sts_prompt_get(const ui_status_rec &status)
{
    if (const status_text *shown = find(prompts, status)) {
        LOG_LINE(panel_log_id, LOG_NOTICE, "sts_confirm_prompt: %s\n", panel_word_text(status.sts));
        return make_screen(shown->top, shown->bottom);
    }
    LOG_LINE(panel_log_id, LOG_NOTICE, "sts_confirm_prompt: unknow priority 1 err sts:%d,\n",
             status.sts);
    return {};
}

void gcp_register_prompt()
{
    lcd_show_lines(get_text(ask_register_cloud), get_text(yes_start_no_stop));
}
