// scan_to_file_cmd.h: the debug commands "s2f" and "s2f_c", which start and cancel a scan to a
// file.
#pragma once

void scan_to_file_cmd_register();
