// ipp_vars.h: loads the stored switches. ipp.h declares how they are read and set.
#pragma once

// Also registers their OIDs and the "ipp" command.
void ipp_var_init();
