// identify_absent.cpp: without a panel nobody can confirm, so the request fails at once.
#include "common/services/ipp/identify.h"

int airprn_identify()
{
    return -1;
}
