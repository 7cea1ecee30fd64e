// ipp_vars.h: the start of the stored switches, which ipp.h declares.
#pragma once

// Also registers their OIDs and the "ipp" command.
void ipp_var_init();
