#include "common/scan/manager/scanman_obs.h"

#include "common/scan/support/scanlog.h"
#include "kits/kernel/guards.h"

namespace {

Subject_t subject;
scanman_obs_status newest{};

Subject_t *scanman_subject()
{
    return subject_init_once(&subject, SCANMAN_OBSERVER_ID);
}

// The log observer's callback, under the name that its lines have in the log.
void scanman_obs_navel_callback(Observer_t *, Subject_t *s)
{
    VALIDATE_OBJECT_KEY(s, Subject_t, subject_observer_oid_key, SCANMAN_OBSERVER_ID);
    auto [status, value] = scanmanobs_get_status();
    scanlog_print2("%s event=%d value=%d\n", __func__, status, value);
}

}  // namespace

void scanman_obs_attach(Observer_t *observer)
{
    subject_attach(scanman_subject(), observer);
}

bool scanman_obs_detach(Observer_t *observer)
{
    return subject_detach(scanman_subject(), observer) != 0;
}

void scanman_obs_set_status(scanman_status status, std::int32_t value)
{
    {
        irq_guard guard;  // status and value belong together
        newest = {status, value};
    }
    subject_notify(scanman_subject());
}

scanman_obs_status scanmanobs_get_status()
{
    irq_guard guard;
    return newest;
}

int scanman_obs_register_log_observer()
{
    scanman_obs_attach(observer_create(SCANMAN_OBSERVER_ID, scanman_obs_navel_callback));
    return 0;
}
