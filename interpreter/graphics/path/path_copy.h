// path_copy.h: a snapshot of a path, for callers that build another path while they read it.
#pragma once

#include "interpreter/graphics/device/memory.h"
#include "interpreter/graphics/path/path.h"

// Owns its arrays. Read it through the descriptor.
struct pathCopyRecord {
    pathDescriptor descriptor{};
    PDIowned<PDIpoint[]> points;
    PDIowned<std::uint8_t[]> codes;
};

// The first copies the current path. PDI_NOCURPT for an empty path, PDI_INVALIDACCESS for one with
// PATH_NO_COPY, PDI_LIMCHEK without memory.
PDIresult pathCopy(PDIstate *state, pathCopyRecord &copy);
PDIresult pathCopyInto(PDIstate *state, const pathDescriptor &path, pathCopyRecord &copy);

// Copies an empty path and one with PATH_NO_COPY, too. PDI_LIMCHEK without memory.
PDIresult pathDescriptorCopy(PDIstate *state, const pathDescriptor &path, pathCopyRecord &copy);
