// sys_status.h: the status poster. Services report here what the panel has to show.
//
// Each module has one status at a time, of those in the status table. Listeners get it as a text:
//     scope=module&module=scan&state=scanner_error&type=MSG_ALERT&pcnt=1&pt1=int&pv1=7
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "common/panel/status/panel_status.h"

struct ui_sys_status_t {
    ui_sys_status_type_t type;
    std::uint32_t code;  // bits 26 to 30 are the class: the higher, the more important
    const char *module;
    const char *state;
};

constexpr unsigned MAX_NUM_MODULES = 20;

// Gets the user's responses, such as "ok".
using ui_sys_response_fn = int (*)(const char *response);
// Takes the next slot, posts the initial state and returns 0. The texts must stay. The handler may
// be null.
int ui_sys_status_register_module(const char *module, const char *initial_state,
                                  ui_sys_response_fn handler);

struct ui_sys_data_block_t;
// Takes over the parameters, which may be null. Returns 0, also for a pair that the table doesn't
// have: that is only logged.
int ui_sys_status_post(const char *module, const char *state, ui_sys_data_block_t *data = nullptr);

// The row of the pair, or null.
const ui_sys_status_t *ui_sys_status_find(std::string_view module, std::string_view state);
// The state to which a module returns, or null.
const char *ui_sys_status_rest_state(std::string_view module);
const char *ui_sys_status_type_name(std::uint32_t type);

// The slot of the module with the most important status.
unsigned ui_sys_status_overall();
// Gives that status to the listeners again, with "scope=overall".
void ui_sys_status_send_overall();
// Gives a response from the panel, such as "?module=scan&action=ok", to the module that it names;
// or "ok" alone to that with the most important status. Returns what the module's handler does, or
// -1 without one. The screens don't use it: they call the functions of panel/system_interface.
int ui_sys_ui_response(const char *text);

// For the debug command: what is in a slot. A free one has nulls.
struct ui_sys_module_view {
    const char *module;
    const ui_sys_status_t *status;
    bool is_timed;  // it returns to its rest state by itself
    std::string data;
};
ui_sys_module_view ui_sys_module_get(unsigned slot);

// --- listeners, at most five. They are called in the thread that posts the status, or adds
// the listener, and must return soon.

// The text is valid during the call.
using ui_sys_listener_fn = void (*)(const char *text);
// A new listener at once gets the present status of every module. One too many is ignored.
void ui_sys_listener_add(ui_sys_listener_fn listener);
void ui_sys_listeners_clear();
void ui_sys_listeners_send(const std::string &text);

void ui_sys_status_init();

// --- parameters, at most 99. Adding returns 0 or -1.

ui_sys_data_block_t *ui_sys_data_new();
void ui_sys_data_free(ui_sys_data_block_t *block);
int ui_sys_data_add_int(ui_sys_data_block_t *block, int value);
int ui_sys_data_add_str(ui_sys_data_block_t *block, const char *text);
// From the words of a command, in pairs such as "int 7", from the word `first` on. Null when they
// are none or wrong.
ui_sys_data_block_t *ui_sys_data_from_args(int count, const char *const *args, int first);
// The parameters alone, such as "pt1=int&pv1=7".
const char *ui_sys_data_text(const ui_sys_data_block_t *block);
// What a status text ends with, such as "&pcnt=1&pt1=int&pv1=7"; empty for null.
std::string ui_sys_data_fields(const ui_sys_data_block_t *block);

// The value of a field in a text of "name=value" joined by "&"; empty when there is none.
std::string_view ui_sys_param_find(std::string_view text, std::string_view name);
