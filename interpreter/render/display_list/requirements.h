// requirements.h: the buffers that the buffer manager must hold ready for printing a page.
#pragma once

#include "interpreter/output/buffers/buffer_manager.h"
#include "interpreter/render/display_list/context.h"

// A type of requirements is one of these four sets, for colour pages with one of the flags below.
constexpr std::uint32_t DLREQUIRE_PAGE = 0x1;            // a buffer for the band to be printed
constexpr std::uint32_t DLREQUIRE_RENDER_AHEAD = 0x2;    // a render band a plane, and a spare one
constexpr std::uint32_t DLREQUIRE_RENDER = 0x4;          // a render band a plane
constexpr std::uint32_t DLREQUIRE_RENDER_DOUBLED = 0x8;  // two render bands

// Flags of a type: the further buffers of a colour page.
constexpr std::uint32_t DLREQUIRE_CMYK = 0x10;
constexpr std::uint32_t DLREQUIRE_CMY = 0x20;

// Makes the list, for BuffMgrFreeRequirementList() to free. DL_INVALIDPARAM unless `type` has
// exactly one set, DL_ALLOCFAIL when memory is short.
DLresult DLRequirementsBuild(DLcontext *page, std::uint32_t type, BMrequirementRecord **result);
