// scan_task_fixture.h: runs a test's code on the scan task.
#pragma once

#include <gtest/gtest.h>

#include <functional>

#include "common/scan/manager/scantask.h"
#include "common/scan/support/scandbg.h"

struct scan_task_call {
    std::function<void()> action;
    bool is_done = false;
};

// The scan task makes the call between two scans. Until then the caller keeps the record.
inline void queue_scan_task_call(scan_task_call &call)
{
    static std::uint32_t request = 0;
    if (request == 0) {
        request = scandbg_next_msgid();
        scandbg_register_user_debug(request, [](std::uint32_t, std::uint32_t, void *param3) {
            auto *next = static_cast<scan_task_call *>(param3);
            next->action();
            next->is_done = true;
            return SCANERR_NONE;
        });
    }
    std::uint32_t id;
    EXPECT_EQ(scantask_add_request({.msgType = SMSG_DEBUG, .param1 = request, .param3 = &call}, id),
              SCANERR_NONE);
}
