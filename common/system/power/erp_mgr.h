// erp_mgr.h: switches the printer off when it has been unused for hours, to save energy.
#pragma once

// Registers a function that tells whether anything is connected to a port. While something is, the
// printer stays on, unless the setting is AUTO_OFF_IDLE (platform.h). Up to 4 ports.
void erp_mgr_add_port(bool (*is_connected)());

// Starts the thread "Erp mgr" and registers the command "erp".
void erp_mgr_init();
