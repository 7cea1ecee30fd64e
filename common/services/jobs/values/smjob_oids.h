// smjob_oids.h: the "sm" OIDs, which publish the job values and the printer's state.
#pragma once

void smjob_oids_init();
