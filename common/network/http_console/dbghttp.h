// dbghttp.h: the debug console on the printer's web site, at "/console".
//
// A POST carries a command line of up to 126 characters. A GET returns what the console has printed
// since the last one, but no more than the last 16 KiB.
#pragma once

void dbghttp_init();
