#include "common/panel/status/sys_status.h"

#include <algorithm>
#include <array>
#include <iterator>
#include <utility>

#include "common/base/debug/assert.h"
#include "common/devices/delay/delay_msec.h"
#include "common/panel/panel_log.h"
#include "common/panel/status/sys_status_table.h"
#include "kits/kernel/guards.h"

namespace {

constexpr std::size_t listener_count = 5;
constexpr std::uint32_t transitory_ms = 3000;

struct ui_sys_module_t {
    const char *name;
    const ui_sys_status_t *status;
    delay_timer_t *revert_timer;
    ui_sys_data_block_t *data;
    ui_sys_response_fn handler;
};

struct {
    tx_mutex lock;
    std::array<ui_sys_module_t, MAX_NUM_MODULES> modules;
    std::array<ui_sys_listener_fn, listener_count> listeners;
} poster;

constexpr const char *type_names[] = {
    "UNUSED",    "MSG_READY", "MSG_JOB",    "MSG_CONFIRM_PROMPT", "MSG_TRANSITORY",
    "MSG_ALERT", "MSG_WARN",  "MSG_NOTIFY", "MSG_ANNOUNCE",       "MSG_FATAL",
};

ui_sys_module_t *find_module(std::string_view name)
{
    auto found = std::ranges::find_if(poster.modules, [name](const ui_sys_module_t &each) {
        return each.name && name == each.name;
    });
    return found != poster.modules.end() ? found : nullptr;
}

std::string write_text(const std::string &scope, const ui_sys_module_t &module)
{
    return "scope=" + scope + "&module=" + module.name + "&state=" + module.status->state +
           "&type=" + ui_sys_status_type_name(module.status->type) +
           ui_sys_data_fields(module.data);
}

// The callback of the timer that ends a transitory status.
void revert(std::uintptr_t slot)
{
    ui_sys_module_t &module = poster.modules[slot];
    mutex_guard guard{poster.lock};
    if (std::exchange(module.revert_timer, nullptr))
        ui_sys_status_post(module.name, ui_sys_status_rest_state(module.name));
}

void restart_revert_timer(ui_sys_module_t &module)
{
    if (delay_timer_t *pending = std::exchange(module.revert_timer, nullptr))
        delay_cancel(pending);
    if (module.status->type == MSG_TRANSITORY)
        module.revert_timer =
            delay_msec_start(transitory_ms, revert, &module - poster.modules.data(), false);
}

}  // namespace

void ui_sys_status_init()
{
    tx_mutex_create(poster.lock, "ui_sys_status_mutex", true);
}

int ui_sys_status_register_module(const char *module, const char *initial_state,
                                  ui_sys_response_fn handler)
{
    {
        mutex_guard guard{poster.lock};
        auto free = std::ranges::find(poster.modules, nullptr, &ui_sys_module_t::name);
        DBG_ASSERT_TEXT("MAX_NUM_MODULES > i", free != poster.modules.end());
        free->name = module;
        free->handler = handler;
    }
    return ui_sys_status_post(module, initial_state);
}

int ui_sys_status_post(const char *module, const char *state, ui_sys_data_block_t *data)
{
    mutex_guard guard{poster.lock};
    ui_sys_module_t *slot = find_module(module);
    const ui_sys_status_t *row = ui_sys_status_find(module, state);
    if (!row || !slot) {
        ui_sys_data_free(data);
        LOG_LINE(panel_log_id, LOG_ERR, "Unknown status with module=%s and state=%s\n", module,
                 state);
        return 0;
    }
    slot->status = row;
    ui_sys_data_free(std::exchange(slot->data, data));
    restart_revert_timer(*slot);
    ui_sys_listeners_send(write_text("module", *slot));
    return 0;
}

const ui_sys_status_t *ui_sys_status_find(std::string_view module, std::string_view state)
{
    auto found = std::ranges::find_if(ui_sys_status_table, [=](const ui_sys_status_t &row) {
        return module == row.module && state == row.state;
    });
    return found != ui_sys_status_table.end() ? &*found : nullptr;
}

const char *ui_sys_status_rest_state(std::string_view module)
{
    auto found = std::ranges::find_if(ui_sys_status_table, [=](const ui_sys_status_t &row) {
        return module == row.module && row.code == 0;
    });
    return found != ui_sys_status_table.end() ? found->state : nullptr;
}

const char *ui_sys_status_type_name(std::uint32_t type)
{
    return type < std::size(type_names) ? type_names[type] : type_names[UNUSED];
}

// The higher class wins. Of different codes in one class, the later module's does.
unsigned ui_sys_status_overall()
{
    auto get_class = [](std::uint32_t code) { return code >> 26 & 0x1F; };
    mutex_guard guard{poster.lock};
    std::uint32_t best = 0;
    unsigned result = 0;
    for (unsigned slot = 0; slot < MAX_NUM_MODULES && poster.modules[slot].name; ++slot) {
        const ui_sys_status_t *status = poster.modules[slot].status;
        if (status && get_class(status->code) >= get_class(best) && status->code != best) {
            best = status->code;
            result = slot;
        }
    }
    return result;
}

void ui_sys_status_send_overall()
{
    mutex_guard guard{poster.lock};
    const ui_sys_module_t &module = poster.modules[ui_sys_status_overall()];
    if (module.status)
        ui_sys_listeners_send(write_text("overall", module));
}

int ui_sys_ui_response(const char *text)
{
    std::string_view action{text};
    const ui_sys_module_t *module = &poster.modules[ui_sys_status_overall()];
    if (action.find('?') != action.npos) {
        LOG_LINE(panel_log_id, LOG_DEBUG, "UI listener received event: %s\n", text);
        std::string_view name = ui_sys_param_find(text, "module");
        action = ui_sys_param_find(text, "action");
        if (name.empty() || action.empty())
            return -1;
        module = find_module(name);
    }
    return module && module->handler ? module->handler(std::string{action}.c_str()) : -1;
}

ui_sys_module_view ui_sys_module_get(unsigned slot)
{
    mutex_guard guard{poster.lock};
    const ui_sys_module_t &module = poster.modules[slot];
    return {module.name, module.status, module.revert_timer != nullptr,
            module.data ? ui_sys_data_text(module.data) : ""};
}

void ui_sys_listener_add(ui_sys_listener_fn listener)
{
    mutex_guard guard{poster.lock};
    auto free = std::ranges::find(poster.listeners, nullptr);
    if (free == poster.listeners.end())
        return;
    *free = listener;
    for (const ui_sys_module_t &module : poster.modules)
        if (module.status)
            listener(write_text("module", module).c_str());
}

void ui_sys_listeners_clear()
{
    poster.listeners.fill(nullptr);
}

void ui_sys_listeners_send(const std::string &text)
{
    for (ui_sys_listener_fn listener : poster.listeners)
        if (listener)
            listener(text.c_str());
}
