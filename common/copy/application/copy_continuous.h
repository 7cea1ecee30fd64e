// copy_continuous.h: copies again and again, to test the printer. copyapp.h starts and stops it.
#pragma once

void copy_continuous_init();
