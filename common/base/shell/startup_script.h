// startup_script.h: the procedures that every command context begins with.
#pragma once

extern const char cmd_startup_script[];
