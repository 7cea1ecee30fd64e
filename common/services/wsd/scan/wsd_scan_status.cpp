/*
 * Keeps the scan status in one static subject and passes changes on to its observers. The status
 * is stored before the observers are notified, so one that asks for it in its callback gets the
 * new value.
 */
#include "common/services/wsd/scan/wsd_scan_status.h"

namespace {

struct wsdscan_observer_data_t : Subject_t {
    wsd_scan_status status = WSDSCAN_NULL;
};

wsdscan_observer_data_t data;

Subject_t *subject()
{
    return subject_init_once(&data, WSDSCAN_OBSERVER_ID);
}

}  // namespace

void wsd_scan_attach_observer(Observer_t *observer)
{
    subject_attach(subject(), observer);
}

void wsd_scan_detach_observer(Observer_t *observer)
{
    if (observer)
        subject_detach(subject(), observer);
}

wsd_scan_status wsd_scan_get_status(const Subject_t *s)
{
    // The key is checked before the cast, which is only valid for this kind of subject.
    VALIDATE_OBJECT_KEY(s, wsdscan_observer_data_t, subject_observer_oid_key, WSDSCAN_OBSERVER_ID);
    return static_cast<const wsdscan_observer_data_t *>(s)->status;
}

void wsd_scan_status_notify(wsd_scan_status status)
{
    data.status = status;
    subject_notify(subject());
}
