// stages.cpp: tells services when the next stage of the start is reached.
#include "common/base/startup/stages.h"

#include "common/base/debug/assert.h"
#include "kits/kernel/kernel.h"

namespace {

enum stage_flag : std::uint32_t {
    stage_1 = 1,  // all start functions have run; services registered for level 1 do their work
    stage_2 = 2,  // those registered for level 2 do theirs
    stage_3 = 4,  // all services have started: the main loops begin
    stage_4 = 8,  // the panel has come up
};

struct {
    tx_event_flags flags;
    // Services of each level whose work isn't done. Registration ends before stage 1.
    std::uint8_t pending_level_1 = 0;
    std::uint8_t pending_level_2 = 0;
} init;

stage_flag reached_after_level_1()
{
    return init.pending_level_2 > 0 ? stage_2 : stage_3;
}

// The stage that a report of this level leads to. A report of level 0 begins stage 1, if any
// service has work in it. While others of a level are still at work, a report sets stage 1 once
// more, which changes nothing.
stage_flag reached(unsigned level)
{
    switch (level) {
    case 0:  // the start functions have run
    case 1:
        return init.pending_level_1 > 0 ? stage_1 : reached_after_level_1();
    case 2:
        return init.pending_level_2 > 0 ? stage_1 : stage_3;
    case 3:  // the panel has come up
        return stage_4;
    default:
        return stage_1;
    }
}

stage_flag flag_of(int stage)
{
    switch (stage) {
    case 1:
        return stage_1;
    case 2:
        return stage_2;
    case 4:
        return stage_4;
    default:
        return stage_3;
    }
}

}  // namespace

void sys_init_create_flags()
{
    tx_status txerrcode = tx_event_flags_create(init.flags, "init");
    DBG_ASSERT_TEXT_VALUE("txerrcode==TX_SUCCESS", txerrcode == TX_SUCCESS, txerrcode);
}

void SysInitRegister(int level)
{
    if (level == 1)
        init.pending_level_1 += 1;
    else if (level == 2)
        init.pending_level_2 += 1;
}

void SysInitDone(unsigned level)
{
    if (level == 1)
        init.pending_level_1 -= 1;
    else if (level == 2)
        init.pending_level_2 -= 1;
    tx_event_flags_set(init.flags, reached(level), TX_OR);
}

void sys_init_wait_stage(int stage)
{
    tx_status txerrcode =
        tx_event_flags_get(init.flags, flag_of(stage), TX_OR, nullptr, TX_WAIT_FOREVER);
    DBG_ASSERT_TEXT_VALUE("txerrcode==TX_SUCCESS", txerrcode == TX_SUCCESS, txerrcode);
}

void SysWaitForInit()
{
    sys_init_wait_stage(3);
}
void SysWaitForStage4()
{
    sys_init_wait_stage(4);
}
void SysInitSetStage4()
{
    SysInitDone(3);
}
