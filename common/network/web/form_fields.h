// form_fields.h: the HTML of a setting within a form: its label, its control, and its rule or its
// fault.
#pragma once

#include "common/network/web/web_values.h"

// `text` is what the control shows. `fault` is empty unless the last save refused the value.
std::string web_form_field(const web_value &value, const std::string &text,
                           const std::string &fault);
