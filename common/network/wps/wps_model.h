// wps_model.h: how the machine calls itself in Wi-Fi Protected Setup and Wi-Fi Direct.
#pragma once

// Store a pointer to the text and return 0. The model's number is its name.
int wps_get_model_name(const char **result);
int wps_get_model_number(const char **result);
