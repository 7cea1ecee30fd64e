#include "common/panel/screens/ui_state.h"

namespace {

struct {
    ui_mode mode = ui_mode_none;
    ui_warmup warmup = warmup_not_started;
    bool idle_reached = false;
    bool update_runs = false;
} ui;

}  // namespace

ui_mode ui_mode_get()
{
    return ui.mode;
}

void ui_mode_set(ui_mode mode)
{
    ui.mode = mode;
}

bool ui_mode_is_pwrsave()
{
    return ui.mode == ui_mode_power_save;
}

ui_warmup warmflg_get()
{
    return ui.warmup;
}

void warmflg_set(ui_warmup state)
{
    ui.warmup = state;
}

bool ui_idle_reached_get()
{
    return ui.idle_reached;
}

void ui_idle_reached_set(bool reached)
{
    ui.idle_reached = reached;
}

bool fw_update_running_get()
{
    return ui.update_runs;
}

void fw_update_running_set(bool running)
{
    ui.update_runs = running;
}
