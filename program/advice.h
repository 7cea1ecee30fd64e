// advice.h: says on the console why the printer has stopped, and which order lets it go on.
#pragma once

// For a firmware thread, once the services have started.
void advice_start();
