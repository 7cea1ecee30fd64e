// wps_model.h: how the machine calls itself in Wi-Fi Protected Setup and Wi-Fi Direct.
#pragma once

#include <cstddef>
#include <string_view>

// Store a pointer to the text and return 0. The model's number is its name.
int wps_get_model_name(const char **result);
int wps_get_model_number(const char **result);

// How long the texts in messages may be, in bytes.
constexpr std::size_t wps_longest_manufacturer = 64, wps_longest_other_text = 32;
// The text that `get` stores, cut to this length. Empty when `get` fails.
std::string_view wps_text_of(int (*get)(const char **),
                             std::size_t longest = wps_longest_other_text);
