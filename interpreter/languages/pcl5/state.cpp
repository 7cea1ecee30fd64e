#include "interpreter/languages/pcl5/state.h"

HPprinter printer;
HPoptions options;
HPparse parse;
HPpageState pageState;
std::int32_t cursorY_piu;
