// renderer.h: contexts that paint at once, into planes of 1, 2 or 8 bits a pixel.
#pragma once

#include <cstddef>

#include "interpreter/render/display_list/context.h"

// Paints into the planeK plane of `surface`, which must outlive it, and marks what it has covered
// in the planeMask plane, if there is one. It starts with a white fill and leaves the planes as
// they are. With `useBufferManager` it prefers a context buffer to the memory space. Null when
// memory is short, the surface is empty, its format is none of colorFormatK1, K2 and K8, or its
// planeK plane is compressed or has no data.
RefPtr<DLcontext> DLRenderCreateContext(PMspace *space, const DLsurface &surface,
                                        bool useBufferManager);

// The memory that such a context takes.
std::size_t DLRenderContextSize(DLcolorFormat colorFormat, int width);

// Clears the caller's 1-bit bitmap, whose first bit is pixel (x, y) and whose rows are whole words,
// and returns a context that sets every pixel that is drawn. Null when memory is short.
RefPtr<DLcontext> DLMaskContextCreate(PMspace *space, int x, int y, int width, int height,
                                      void *bits);
