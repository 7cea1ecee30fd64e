/*
 * Supplies the platform's model name, as the number too, and cuts such texts to the length that
 * messages allow.
 */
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

std::string_view wps_text_of(int (*get)(const char **), std::size_t longest)
{
    const char *text = "";
    // The view points into the getter's text and copies nothing.
    return get(&text) == 0 ? std::string_view{text}.substr(0, longest) : "";
}
