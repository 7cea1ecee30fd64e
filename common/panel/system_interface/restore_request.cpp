/*
 * Holds the request as a plain flag in memory, which is false at program start.
 */
#include "common/panel/system_interface/restore_request.h"

namespace {

bool requested = false;

}  // namespace

void ui_restore_request_set()
{
    requested = true;
}

void ui_restore_request_clear()
{
    requested = false;
}

bool ui_restore_request_get()
{
    return requested;
}
