// arvo_apply.h: applies the settings to an ARVO2100, whose driver puts these functions into its
// record (see common/network/wifi/chip.h). Only the thread "twconfig" calls them.
#pragma once

void arvo_wConfigApplyStaSettings();
void arvo_wConfigApplyUapSettings();
