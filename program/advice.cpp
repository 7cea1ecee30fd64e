#include "program/advice.h"

#include "common/base/debug/dbg.h"
#include "common/pages/status/print_status.h"

namespace {

constexpr std::uint32_t observer_key = 0x41445643;  // "ADVC"

// Null when the operator has nothing to do.
const char *remedy_for(print_status status)
{
    if (!print_status_is_stopped(status))
        return nullptr;
    if (print_status_is_fatal(status))
        return "!repair";
    if (status == status_sheet_too_short)
        return "longer paper (!load auto), then !clear";
    switch (print_status_class_of(status)) {
    case status_class_cover:
        return "!close";
    case status_class_cartridge:
        return "!cartridge new";
    case status_class_paper_out:
    case status_class_prompt:
        return "!load auto";
    case status_class_jam:
        return "!clear";
    default:
        return nullptr;
    }
}

// Through the firmware's console, so that the line doesn't cut into one of its own.
void advise(Observer_t *, Subject_t *)
{
    print_status status = pec_get_current_printstatus();
    if (const char *remedy = remedy_for(status))
        dbg_printf("printer: %s. To go on: %s\n", print_status_text(status), remedy);
}

}  // namespace

void advice_start()
{
    pec_attachobserver_printstatus(observer_create(observer_key, advise));
    advise(nullptr, nullptr);  // the cartridge may be empty since the last run
}
