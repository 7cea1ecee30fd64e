// shutdown.h: ends all services before power-off. The product's start-up defines these.
#pragma once

// Ends all jobs, stores what has to be stored, and stops the hardware.
void SysShutdown();
// Stops only the hardware that could still interrupt or move data.
void SysShutdownHardware();
