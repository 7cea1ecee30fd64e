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

// The first of them that fits, or null. 0 bits mean any number, and -1 means interleaved or not.
const renderModel *renderModelFind(DLcolorSpace colorSpace, int bitsPerPixel, int isInterleaved);

// By the value of the option RENDERMODEL; one that doesn't exist stops the interpreter.
const renderModel *renderModelLookup(int option);
