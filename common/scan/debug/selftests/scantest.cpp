/*
 * Keeps the self-tests in a table and runs one when a debug message names its number.
 * scantest_onetime_init() fills the table and then registers run_test() for SCAN_DBGMSG_TEST. The
 * tests are looked up at each request, so a later scantest_register() takes effect at the next
 * one.
 */
#include "common/scan/debug/selftests/scantest.h"

#include <algorithm>
#include <iterator>

#include "common/base/debug/assert.h"
#include "common/scan/debug/icetest/icetest.h"
#include "common/scan/debug/selftests/cisxtest.h"
#include "common/scan/debug/selftests/pictest.h"
#include "common/scan/debug/selftests/pietest.h"
#include "common/scan/debug/selftests/scanlibtest.h"
#include "common/scan/debug/selftests/storetest.h"
#include "common/scan/quality/classes.h"
#include "common/scan/support/scandbg.h"
#include "common/scan/support/scanlog.h"

namespace {

constexpr std::uint32_t first_id = SCANTEST_SENSOR;
// Both ends count: 3111 - 3101 + 1 = 11. SCANTEST_AFE must remain the highest number, or this has
// to change.
constexpr std::uint32_t id_count = SCANTEST_AFE - first_id + 1;
scan_test tests[id_count];

SCANERR run_test(std::uint32_t, std::uint32_t id, void *param3)
{
    scanlog_print2("scan_specific_subsystem_debug_msg starting tests\n");
    // The subtraction is unsigned, so one comparison rejects both sides: 3100 wraps to 0xFFFFFFFF,
    // and 3112 gives 11. A number without a registered test yields null and ends the same way.
    scan_test test = id - first_id < id_count ? tests[id - first_id] : nullptr;
    if (!test) {
        scanlog_print1(
            "scan_specific_subsystem_debug_msg unknown debug message param2=%#lx param3=%p\n", id,
            param3);
        // An unknown number is only logged and isn't an error for the caller.
        return SCANERR_NONE;
    }
    scanlog_print2("scan_specific_subsystem_debug_msg msg=%d test=%p\n", id, test);
    const SCANERR scerr = test();
    scanlog_print1("scan_specific_subsystem_debug_msg complete\n");
    return scerr;
}

}  // namespace

void scantest_register(scan_test_id id, scan_test test)
{
    DBG_ASSERT_VALUE(id - first_id < id_count, id);
    tests[id - first_id] = test;
}

SCANERR scantest_onetime_init()
{
    scantest_register(SCANTEST_SENSOR, scantest_run_all_tests);
    scantest_register(SCANTEST_FINGER, scantest_run_finger_test);
    scantest_register(SCANTEST_SCANLIB, scanlib2_test);
    scantest_register(SCANTEST_SCANDS, scands_test);
    scantest_register(SCANTEST_SCANTASK, scantask_test_start);
    scantest_register(SCANTEST_PIC, pic_run_tests);
    scantest_register(SCANTEST_SCANVARS, scanvar_selftest);
    scantest_register(SCANTEST_CISX, cisx_test);
    scantest_register(SCANTEST_ICETEST, icetest_test);
    scantest_register(SCANTEST_PIE, pie_run_tests);
    scandbg_register_user_debug(SCAN_DBGMSG_TEST, run_test);
    return SCANERR_NONE;
}
