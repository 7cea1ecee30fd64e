// start_scan_blocks.h: for tests and benchmarks that use the scan blocks without the scan task, and
// read its queue themselves.
#pragma once

#include "common/base/memory/mlimiter.h"
#include "common/scan/correction/pic.h"
#include "common/scan/manager/scantask.h"
#include "common/scan/sensor/cisx.h"
#include "common/scan/support/scands.h"
#include "common/scan/support/scanmem.h"

inline void start_scan_blocks()
{
    constexpr std::uint32_t most_messages = 200;
    scanmem_init();
    scands_init();
    mlimiter_start(scanmem_limiter());
    scos_mq_init(scantask_get_msgq(), "/scantask", most_messages);
    pic_onetime_init();
    cisx_onetime_init();
}
