// wsd_scan_commands.h: the debug commands "wsd_scan".
#pragma once

void wsd_scan_cmd_register();
