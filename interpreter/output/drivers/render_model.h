// render_model.h: the kinds of pixels that a page can be made of.
#pragma once

#include <cstdint>

#include "interpreter/runtime/options/options.h"

constexpr int RENDER_NONE = OMrenderModel::NONE;  // a model that this printer doesn't have

// Bits 0-5 and 6-8 of the format: bits per pixel - 1; 16-19: planes - 1.
constexpr std::uint32_t RENDER_ADDITIVE = 0x2000;
constexpr std::uint32_t RENDER_INTERLEAVED = 0x4000;

struct renderModel {
    std::uint8_t value;   // 1 to 31, 0 ends the table
    std::uint8_t option;  // the value of RENDERMODEL: OMrenderModel
    std::uint32_t format;
    const char *name;  // as the switch -C gives it
    const char *description;
};

const renderModel *renderModelTableGet();

// A model that this printer has, or null.
const renderModel *renderModelFindByName(const char *name);

// `planesKey` is (0 when additive, else 8) + planes; 0 bits and -1 interleaved mean any.
const renderModel *renderModelFind(int planesKey, int bitsPerPixel, int interleaved);

// By the value of the option RENDERMODEL; one that doesn't exist stops the interpreter.
const renderModel *renderModelLookup(int option);
