/*
 * Translates the engine's print status, the paper sensor and the toner level into IPP's printer
 * state and reason keywords. The state and the stop reason share needs_operator, so a stopped
 * printer has an error keyword as its first reason. Nothing is kept between calls, so the status
 * may change between reading the state and reading its reasons.
 */
#include "common/services/jobs/values/smjob_printer_state.h"

#include "common/pages/status/print_status.h"
#include "common/print/toner/consumables.h"
#include "common/services/jobs/smjob_pif.h"
#include "common/services/jobs/smjob_types.h"

namespace {

// The engine's check after the start, or after the cover was closed, ends by itself.
bool needs_operator(print_status status)
{
    return print_status_is_stopped(status) && status != status_initializing;
}

// Each of these three gives null when it has nothing to report.
const char *stop_reason(print_status status)
{
    if (!needs_operator(status))
        return nullptr;
    // Statuses with a keyword of their own must be caught before the switch over classes, which
    // knows only the general kind of trouble.
    switch (status) {
    case status_no_cartridge:
        return "marker-supply-missing-error";
    case status_cartridge_life_end:
        return "toner-empty-error";
    case status_fuser_slow:
        return "fuser-under-temp-error";
    case status_fuser_too_hot:
        return "fuser-over-temp-error";
    default:
        break;
    }
    switch (print_status_class_of(status)) {
    case status_class_cover:
        return "cover-open-error";
    case status_class_paper_out:
        return "media-empty-error";
    case status_class_jam:
        return "media-jam-error";
    case status_class_prompt:
        return "media-needed-error";
    default:
        return "other-error";
    }
}

const char *tray_warning(print_status status)
{
    // While status_paper_out holds, stop_reason reports the empty tray as an error, so the warning
    // would only double it.
    return !print_tray_has_paper() && status != status_paper_out ? "media-empty-warning" : nullptr;
}

const char *toner_warning(print_status)
{
    return consumable_get_status(toner_cartridge) == CONSUMABLE_STATUS_LOW ? "toner-low-warning"
                                                                           : nullptr;
}

}  // namespace

smjob_printer_state_t smjob_get_printer_state()
{
    print_status status = pec_get_current_printstatus();
    if (needs_operator(status))
        return SMJOB_PRINTER_STOPPED;
    // A job can be active while the engine isn't printing, and the engine can print without such a
    // job; either counts as processing.
    bool is_busy = smjob_pif_is_busy() || print_status_class_of(status) == status_class_printing;
    return is_busy ? SMJOB_PRINTER_PROCESSING : SMJOB_PRINTER_IDLE;
}

int smjob_get_printer_state_reason(std::uint32_t index, const char **keyword)
{
    print_status status = pec_get_current_printstatus();
    std::uint32_t found = 0;
    // The index counts only the reasons that hold now, errors first. If an idle printer has an
    // empty tray and little toner, 0 is "media-empty-warning", 1 is "toner-low-warning" and 2 is
    // the end.
    for (auto ask : {stop_reason, tray_warning, toner_warning}) {
        *keyword = ask(status);
        if (!*keyword)
            continue;
        if (found == index)
            return SMJOB_OK;
        ++found;
    }
    *keyword = "none";
    // Any reason found would have answered index 0 in the loop, so reaching this with 0 means that
    // there was none.
    return index == 0 ? SMJOB_OK : SMJOB_INDEX_END;
}

const char *smjob_get_input_tray_status()
{
    return print_tray_has_paper() ? "0" : "11";
}
