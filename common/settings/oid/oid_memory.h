// oid_memory.h: the OIDs of the printer's memory.
#pragma once

void oid_memory_init();
