// smjob_sif_settings.h: what the scanner has to do for a network job. The caller gets a new
// scanvar, or null when no more can be made.
#pragma once

struct ippscan_settings_t;
struct scanvar;

// A resolution that the scanner hasn't got gives a scanvar that isn't fit (scanvar_is_fit()).
scanvar *smjob_sif_scan_config_from_ippscan(const ippscan_settings_t &settings);

// For a job that says nothing: in colour, from the feeder if there is paper in it.
scanvar *smjob_sif_default_scan_config();
