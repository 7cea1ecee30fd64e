// pens.h: the pens, which are the entries of PCL 5's palette, and the raster operation,
// transparency and pixel placement that they paint with.
#pragma once

// Pens beyond the palette wrap around, but never to pen 0. A negative one is the selected pen.
int GLnormalizePen(int pen);

void GLselectPen(int pen);

// With transparency, the white of pens and patterns leaves the page as it is.
void GLsetTransparency(bool transparent);
