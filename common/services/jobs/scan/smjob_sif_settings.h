// smjob_sif_settings.h: what the scanner has to do for a network job.
#pragma once

struct ippscan_settings_t;
struct scanvar;

// Null when no more settings can be made.
scanvar *smjob_sif_scan_config_from_ippscan(const ippscan_settings_t &settings);

// For a job that says nothing: 150 dpi, from the feeder if there is paper in it.
scanvar *smjob_sif_default_scan_config(bool is_color);
