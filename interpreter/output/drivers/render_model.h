// render_model.h: the kinds of pixels that a page can be made of.
#pragma once

#include <cstdint>

#include "interpreter/render/surface/color_format.h"
#include "interpreter/runtime/options/options.h"

constexpr int RENDER_NONE = OMrenderModel::NONE;  // a model that this printer doesn't have

struct renderModel {
    std::uint8_t value;   // 1 to 31, 0 ends the table
    std::uint8_t option;  // the value of RENDERMODEL: OMrenderModel
    DLcolorFormat format;
    const char *name;  // as the switch -C gives it
    const char *description;
};

const renderModel *renderModelTableGet();

// A model that this printer has, or null.
const renderModel *renderModelFindByName(const char *name);

constexpr int RENDER_ANY_DEPTH = 0;    // for `bitsPerPixel`
constexpr int RENDER_ANY_LAYOUT = -1;  // for `isInterleaved`, which is true or false otherwise

// The first model of this printer that fits, or null.
const renderModel *renderModelFind(DLcolorSpace colorSpace, int bitsPerPixel, int isInterleaved);

// By the value of the option RENDERMODEL; one that doesn't exist stops the interpreter.
const renderModel *renderModelLookup(int option);
