// copy_counters.h: loads the copier's page counters, which the panel's restore of the defaults
// keeps. The functions that count and read are in copy_conf.h, common/pages/job/copier_state.h and
// common/scan/manager/scan_counts.h.
#pragma once

void copy_counters_init();
