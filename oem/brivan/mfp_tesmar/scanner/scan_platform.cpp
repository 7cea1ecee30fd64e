// scan_platform.cpp: which mechanism the scanner has, the product's or the null mechanism
// (smech.h), and the scanner's clock.
#include "common/devices/asic/power/asic_pwr.h"
#include "common/scan/mechanism/scanmech.h"
#include "common/scan/mechanism/scanmech_null.h"
#include "common/scan/mechanism/smech.h"
#include "kits/board/bus.h"
#include "oem/brivan/mfp_tesmar/scanner/carriage.h"
#include "oem/brivan/mfp_tesmar/scanner/scanmech_brivan.h"

namespace {

scan_mech mechanism;
bool use_null_mech = false;

}  // namespace

void scanplat_use_null_mech(bool on)
{
    use_null_mech = on;
}

void scanplat_init_mech()
{
    if (use_null_mech)
        smech_null_init(mechanism);
    else
        smech_brivan_init(mechanism);
}

SCANERR smech_move_to_home()
{
    return use_null_mech ? SCANERR_NONE : smech_brivan_move_to_home();
}

// The pads have their functions from the start (see board_pins.cpp), so only the scanner's clock is
// left to switch on.
void scanplat_init_scan_gpio()
{
    constexpr std::uint32_t scan_gate = 3u << 4;
    constexpr std::uint32_t scan_gate_on = 1u << 4;
    bus_write_bits(asic_clock_gates, scan_gate, scan_gate_on);
}
