// pens.h: the pens, which are the entries of PCL 5's palette, and the raster operation,
// transparency and pixel placement that they paint with.
#pragma once

#include <cstdint>

constexpr std::uint8_t GL_DEFAULT_ROP = 252;  // source or pattern, see render/blit/rop.h

// Pens beyond the palette wrap around, but never to pen 0. A negative one is the selected pen.
int GLnormalizePen(int pen);

void GLselectPen(int pen);

// With transparency, the white of pens and patterns leaves the page as it is.
void GLsetTransparency(bool transparent);
