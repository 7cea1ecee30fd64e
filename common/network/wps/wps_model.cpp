#include "common/network/wps/wps_model.h"

#include "common/system/platform/platform.h"

int wps_get_model_name(const char **result)
{
    return plat_get_model_name(result);
}

int wps_get_model_number(const char **result)
{
    return plat_get_model_name(result);
}
