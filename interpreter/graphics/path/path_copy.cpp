/*
 * Copies the points and codes of a path into arrays of their own, so that the source can be reset
 * or rebuilt while the copy is read.
 */
#include "interpreter/graphics/path/path_copy.h"

#include <algorithm>

PDIresult pathCopy(PDIstate *state, pathCopyRecord &copy)
{
    return pathCopyInto(state, pathGetDescriptor(state), copy);
}

PDIresult pathCopyInto(PDIstate *state, const pathDescriptor &path, pathCopyRecord &copy)
{
    if (path.pointCount() == 0)
        return PDI_NOCURPT;
    if (path.flags & PATH_NO_COPY)
        return PDI_INVALIDACCESS;
    return pathDescriptorCopy(state, path, copy);
}

PDIresult pathDescriptorCopy(PDIstate *state, const pathDescriptor &path, pathCopyRecord &copy)
{
    copy = {};
    int segments = 0;
    // Counted by walking, since a descriptor gives the number of points but not of codes.
    for (auto segment = path.begin(); segment != path.end(); ++segment)
        ++segments;
    if (segments == 0)
        return PDI_OK;

    // Keeps a reclaim during the allocations from resizing the arrays that are about to be read.
    pathBusy busy{state};
    copy.points = PDInewArray<PDIpoint>(path.pointCount());
    copy.codes = PDInewArray<std::uint8_t>(segments);
    if (!copy.points || !copy.codes) {
        copy = {};
        return PDI_LIMCHEK;
    }
    PDIpoint *stop = std::copy(path.start, path.stop, copy.points.get());
    std::copy_n(path.opcodeArray, segments, copy.codes.get());
    copy.descriptor = {copy.points.get(), stop, copy.codes.get(), path.serial, path.flags};
    return PDI_OK;
}
