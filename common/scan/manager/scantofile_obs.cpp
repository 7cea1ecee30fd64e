/*
 * Holds one status for the whole program and notifies the attached observers at each set, even of
 * an equal value; they read it back through the getter.
 */
#include "common/scan/manager/scantofile_obs.h"

namespace {

Subject_t subject;
scantofile_status newest = SCANTOFILE_NULL;

Subject_t *scantofile_subject()
{
    return subject_init_once(&subject, SCANTOFILE_OBSERVER_ID);
}

}  // namespace

void scantofile_obs_attach(Observer_t *observer)
{
    subject_attach(scantofile_subject(), observer);
}

void scantofile_obs_set_status(scantofile_status status)
{
    // Stored first, so that an observer who asks from its callback gets the new status.
    newest = status;
    subject_notify(scantofile_subject());
}

scantofile_status scantofile_obs_get_status()
{
    return newest;
}
