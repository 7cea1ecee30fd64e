// path_space.h: where the points of paths are kept.
//
// A path space is a pair of arrays, one of points and one of segment codes. It holds the current
// path and, below it, the paths that were saved and not yet restored:
//
//     | saved path | saved path | current path | free |
//                               ^ base         ^ stop
//
// Saving moves the base up behind the current path, which stays current until the next
// pathReset(). A state has a few spaces, so that a character outline can have one of its own.
// Arrays move when a space grows or is reclaimed, so positions in them are indexes.
#pragma once

#include <cstdint>

#include "interpreter/graphics/device/geometry.h"
#include "interpreter/graphics/device/result.h"

struct NFclipState;
struct PDIstate;

struct pathSlot {
    PDIpoint *points;  // null in a free slot
    std::uint8_t *codes;
    std::int32_t initialCapacity;  // the arrays never shrink below it
    std::int32_t capacity;         // of both arrays
};

// A place in both arrays of a space.
struct pathIndex {
    std::int32_t point, code;
};

// Where the current path lies, and what is known about it.
struct pathPosition {
    std::int32_t slot;
    pathIndex base;  // where the next path begins
    pathIndex start, stop;
    std::int32_t subPathStart;  // a point

    // The sub-path start that pathMarkSubPath() noted for HP-GL/2's polygon mode. One less than the
    // path's first point while none is noted.
    std::int32_t SubPathGlpm;

    std::int32_t pathFlags;  // these two are those of pathDescriptor
    std::int32_t pathSerial;
};

// The paths of a state.
struct PDIpath {
    pathPosition CurrentPath;
    std::uint8_t penFlags;  // 0 or PATH_PSEUDO: goes into the codes of lines, curves and closures
    std::int32_t pathSerialCounter;

    pathSlot *slots;
    std::int32_t slotCount;
    std::int32_t growthStep;  // points
    std::int32_t busy;        // readers that hold pointers into the arrays
    bool expanding_path;      // pathGrow() is at work, so the reclaimer leaves the arrays alone
};

// Creates the table of spaces and registers its reclaimer. A small one has fewer spaces, which grow
// in smaller steps. False without memory.
bool pathSpaceInit(PDIstate *state, bool small);
void pathSpaceTerm(PDIstate *state);

// Makes a new, empty space current, and clears the pen flags; 0 points ask for as many as the
// current one has left. A failure changes nothing.
PDIresult pathNewSpace(PDIstate *state, int points);

// Frees the current space. The caller then restores a path that it saved before pathNewSpace().
void pathFreeSpace(PDIstate *state);

// Adds room for `points` more points, and at least one growth step.
PDIresult pathGrow(PDIstate *state, int points);

// Gives back the unused end of the current space. Returns whether memory was freed.
enum pathShrinkLevel { PATH_KEEP_ONE_STEP, PATH_KEEP_NOTHING };
bool PDIshrinkpath(PDIstate *state, pathShrinkLevel level);

// While one exists, the reclaimer doesn't move the arrays: a pathDescriptor stays valid.
class pathBusy {
public:
    explicit pathBusy(PDIstate *state);
    pathBusy(const pathBusy &) = delete;
    ~pathBusy() { --busy; }

private:
    std::int32_t &busy;
};

// A saved path, with the clip stack that goes with it. Saves and restores nest.
struct savedPath {
    pathPosition position;
    PDIpoint lastPoint;  // which a later move may have replaced

    // Owned until the record is restored or freed. Null when there was no memory for the copy:
    // restoring then leaves the clip as it is.
    NFclipState *clip;
};

savedPath pathSave(PDIstate *state);
void pathRestore(PDIstate *state, savedPath &saved);
void pathRestoreWithClip(PDIstate *state, savedPath &saved);  // the record keeps a copy of its clip
savedPath pathCopySaved(PDIstate *state, const savedPath &saved);
void pathFreeSaved(PDIstate *state, savedPath &saved);

// Brings the current path back at the end of its scope, after a fill or stroke has emptied it.
class pathKept {
public:
    explicit pathKept(PDIstate *state);
    pathKept(const pathKept &) = delete;
    ~pathKept();

private:
    PDIstate *state;
    savedPath saved;
};

// Sets the current path aside and starts an empty one; the end of its scope brings the old one
// back. Cheaper than pathSave(), since the clip is left alone.
class pathScratch {
public:
    explicit pathScratch(PDIstate *state);
    pathScratch(const pathScratch &) = delete;
    ~pathScratch();

    // Continues in a space of its own, which is freed at the end.
    PDIresult useNewSpace(int points);

private:
    PDIstate *state;
    savedPath saved;
    std::uint8_t penFlags;
    bool ownsSpace = false;
};
