// platform_oids.h: the machine's identity and settings as OIDs.
#pragma once

void platform_oids_init();
