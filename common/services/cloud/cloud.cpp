/*
 * Gives fixed replies for a cloud service that isn't configured: no registration, no ID, no URL,
 * and -1 for both registration calls. It keeps no state.
 */
#include "common/services/cloud/cloud.h"

gcpp_connection_state gcpp_get_connection_state()
{
    return gcpp_not_configured;
}

bool gcpp_get_registered(bool)
{
    return false;
}

const char *gcpp_get_printer_id(bool)
{
    return nullptr;
}

const char *gcpp_get_service_url()
{
    return nullptr;
}

std::uint16_t gcpp_get_privet_port()
{
    return gcpp_privet_port;
}

bool gcpp_local_discovery_active()
{
    return false;
}

int gcpp_oem_registration_confirm()
{
    return -1;
}

int gcpp_registration_cancel()
{
    return -1;
}
