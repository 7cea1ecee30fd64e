// pcl_lists.h: the symbol sets, resident fonts and paper sizes that PJL names for PCL.
//
// PCL 5 knows symbol sets and fonts by number; PJL shows and takes them as here.
#pragma once

#include <string_view>

// Symbol sets by the number that PCL gives them; null or -1 when unknown.
const char *PDI1symsetPJLName(int symbolSet);
// Case, and one blank, period or hyphen before a letter of the name, don't count. The beginning of
// a name will do.
int PDI1symsetByPJLName(std::string_view text);
int PDI1symsetCount();
// Walks the sets that have a name; -1 at the end.
int HPsymsetListStart();
int HPsymsetListNext();
