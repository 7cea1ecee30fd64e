// platform.h: which machine this is.
#pragma once

// Stores a pointer to the model's name. Returns 0.
int plat_get_model_name(const char **name);
