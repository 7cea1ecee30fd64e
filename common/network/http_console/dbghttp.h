// dbghttp.h: the debug console on the printer's web site, at "/console".
//
// A POST carries a command line, of which the first 126 characters count. A GET returns what the
// console has printed since the last one, but no more than the last 16 KiB. Both need the
// administrator's login, and are answered with 409 while another request is served.
#pragma once

void dbghttp_init();
