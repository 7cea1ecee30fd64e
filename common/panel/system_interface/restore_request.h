// restore_request.h: a request to bring all settings back to their defaults at this start. It must
// come before the stored settings are loaded. plat_check_restore_pending() then carries it out
// and clears it.
#pragma once

void ui_restore_request_set();
void ui_restore_request_clear();
bool ui_restore_request_get();
