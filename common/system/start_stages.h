// start_stages.h: what a service waits for before it begins its work.
#pragma once

// Returns when all services have been started.
void SysWaitForInit();
