// basic_commands.h: build information, reset, page counters, firmware download, factory settings.
#pragma once

void acl_register_basic_commands();
