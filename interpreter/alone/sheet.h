// sheet.h: a page of the interpreter as a picture of the whole paper.
#pragma once

#include <filesystem>

#include "interpreter/alone/fixture.h"

// Writes a grey PNG of the page's depth and resolution, with the page's pixels at their margins.
// The bottom margin is as high as the top one.
bool write_sheet(const std::filesystem::path &path, const interpreter_page &page);
