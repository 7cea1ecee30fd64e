// restore_request.h: the panel wants all settings back at their defaults while the printer starts.
#pragma once

void ui_restore_request_set();
void ui_restore_request_clear();
bool ui_restore_request_get();
