// erp_mgr.h: switches the printer off when it has been of no use for hours, to save energy.
#pragma once

// Has a port say whether anything is connected to it. Up to 4 ports.
void erp_mgr_add_port(bool (*is_connected)());

// Starts the thread "Erp mgr" and registers the command "erp".
void erp_mgr_init();
