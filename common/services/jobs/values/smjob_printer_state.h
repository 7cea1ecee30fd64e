// smjob_printer_state.h: the print system's status in IPP's terms.
#pragma once

#include <cstdint>

enum smjob_printer_state_t : std::uint32_t {
    SMJOB_PRINTER_IDLE = 3,
    SMJOB_PRINTER_PROCESSING,
    SMJOB_PRINTER_STOPPED,
};
smjob_printer_state_t smjob_get_printer_state();

// The keywords of printer-state-reasons, of which there is at least "none". Returns SMJOB_OK, or
// SMJOB_INDEX_END behind the last one.
int smjob_get_printer_state_reason(std::uint32_t index, const char **keyword);

// The input tray's status in the Printer MIB's code: "0", or "11" while it is empty.
const char *smjob_get_input_tray_status();
