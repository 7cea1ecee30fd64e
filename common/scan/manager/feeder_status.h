// feeder_status.h: what the scan manager tells its observers while it is idle, and what it makes of
// the document feeder's sensors, for them and in the scan data store.
#pragma once

#include <cstdint>

// The scanner has become idle. Publishes that, or else why it is out of service, or what the user
// has to do to the feeder. Publishes nothing when adf_get_error_flags() has an error that the
// sensors don't show. That no sheet was picked is such an error, and is forgotten then.
void scanman_publish_idle();
// Publishes why the scanner is out of service.
void scanman_publish_hw_error();

// False without a feeder.
bool scanman_feeder_has_error();

// An event of the feeder (see scanmech.h). Returns true when somebody has opened the cover, which
// ends the job.
bool scanman_publish_adf_event(std::uint8_t event, std::uint32_t value);
