// heartbeat.cpp: lets the module know that the printer is alive, when nothing else does.
#include "common/network/wifi/w5j2/commands/driver_parts.h"

namespace {

constexpr std::uint32_t period_unit_ms = 100;

struct {
    std::uint32_t period_ms = 0;
    unsigned writes = 0;  // since the last beat, which counts as one itself
    dlan_timer timer;
} heartbeat;

void beat()
{
    bool is_quiet = heartbeat.writes <= 1 && !wlan_has_sent_command();
    if (is_quiet) {
        heartbeat.writes = 0;  // the command below makes it 1
        if (!dlan_adapter.host_sleep_configured)
            wlan_issue_command(dlan_station(), {.code = WLAN_CMD_IDLE_CONFIG});
    } else {
        heartbeat.writes = 1;  // the beat, which needs no command
    }
    heartbeat.timer.start(heartbeat.period_ms, beat);
}

}  // namespace

void wlan_note_write()
{
    ++heartbeat.writes;
}

void wlan_set_heartbeat(const dlan_request_rec &request)
{
    using namespace dlan_idle_timers;
    std::uint32_t period = request.get(end_at, 2) == 1 ? 0 : request.get(period_at, 2);
    if (period == keep_period)
        return;
    heartbeat.period_ms = period * period_unit_ms;
    heartbeat.writes = 0;
    if (period != 0)
        heartbeat.timer.start(heartbeat.period_ms, beat);
    else
        heartbeat.timer.stop();
}

void wlan_stop_heartbeat()
{
    heartbeat.timer.stop();
}
