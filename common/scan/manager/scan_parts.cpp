#include "common/scan/manager/scan_parts.h"

#include "common/scan/calibration/cal_cache.h"
#include "common/scan/correction/pic.h"
#include "common/scan/debug/icetest/icetest.h"
#include "common/scan/debug/selftests/scantest.h"
#include "common/scan/enhancement/pie.h"
#include "common/scan/mechanism/scan.h"
#include "common/scan/mechanism/scanmech.h"
#include "common/scan/pipeline/pipe.h"
#include "common/scan/sensor/cisx.h"
#include "common/scan/sensor/scan_hooks.h"
#include "common/scan/sensor/scanimg.h"
#include "common/scan/support/scanmem.h"

namespace {

// Starts a part whose start can't fail, and has no result.
template <void (*start)()>
SCANERR sure()
{
    start();
    return SCANERR_NONE;
}

}  // namespace

std::span<SCANERR (*const)()> scan_parts()
{
    static constexpr SCANERR (*parts[])() = {
        scanmem_init,         scan_onetime_init, sure<scanimg_hw_init>, pipe_onetime_init,
        icetest_onetime_init, cisx_onetime_init, pic_onetime_init,      sure<pie_onetime_init>,
        sure<cal_cache_init>, scan_hook_init,    scantest_onetime_init, scanmech_selftest,
    };
    return parts;
}
