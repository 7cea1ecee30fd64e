// shutdown.h: the end of all services, before the power goes. The product's start-up defines it.
#pragma once

// Ends all jobs, stores what has to be stored, and stops the hardware.
void SysShutdown();
// Only the hardware that could still interrupt or move data.
void SysShutdownHardware();
