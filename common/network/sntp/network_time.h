// network_time.h: the time of day. The board has no clock that tells it, so a time server does.
#pragma once

#include <ctime>
#include <optional>

// Nothing until a server has answered. The first call asks one, and waits for two seconds at most;
// later ones don't wait. Any thread may call.
std::optional<std::time_t> network_time();
