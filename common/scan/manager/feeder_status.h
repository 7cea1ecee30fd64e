// feeder_status.h: what the scan manager tells its observers while it is idle, and what it makes of
// the document feeder's sensors, for them and in the scan data store.
#pragma once

#include <cstdint>

// The scanner has become idle. Publishes that, or else why it is out of service, or what the user
// has to do to the feeder.
void scanman_publish_idle();
void scanman_publish_hw_error();

bool scanman_feeder_has_error();

// An event of the feeder (see scanmech.h). Returns true when somebody has opened the cover, which
// ends the job.
bool scanman_publish_adf_event(std::uint8_t event, std::uint32_t value);
