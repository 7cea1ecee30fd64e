// delay_fixture.h: a board on which the delay manager runs, as after the start.
#pragma once

#include "common/base/shell/cmd.h"
#include "common/base/startup/stages.h"
#include "common/devices/delay/delay_mgr.h"
#include "testing/board_fixture.h"

class delay_fixture : public board_test {
protected:
    void SetUp() override
    {
        board_test::SetUp();
        cmd_init();
        sys_init_create_flags();
        delay_mgr_init();
        SysInitDone(0);  // all start functions have run
    }
};
