// cisxtest.h: the self-test of the interleave block: lines of a sensor with three segments become
// plain rows, and reach memory through PIC. It runs on the scan task.
#pragma once

#include <cstdint>
#include <vector>

#include "common/scan/sensor/scansen.h"
#include "common/scan/support/scan_errors.h"

SCANERR cisx_test();
// A line as such a sensor gives it: the segments take turns, each with its dummy pixels first. The
// value of every other pixel is its place in the plain row.
std::vector<std::uint16_t> bufsensor_run(const cisxsensor &sensor);
