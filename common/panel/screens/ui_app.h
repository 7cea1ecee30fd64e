// ui_app.h: the thread "ui_app_task", which shows one screen after another.
#pragma once

// Creates the thread. The other parts of the panel come first.
void panel_app_init();
