// result.h: how operations inside the fill engine end.
#pragma once

#include "interpreter/graphics/device/result.h"
#include "interpreter/render/surface/result.h"

enum NFresult : int {
    NF_OK,
    NF_CANCELLED,  // no error: the language checks the host's cancel flag itself
    NF_NO_MEMORY,  // also any other failure of the display list
};

constexpr PDIresult NFresultToPDI(NFresult result)
{
    return result == NF_NO_MEMORY ? PDI_LIMCHEK : PDI_OK;
}

constexpr NFresult NFresultOfDrawing(DLresult result)
{
    if (result == DL_SUCCESS || result == DL_COMPLEX_BUILDCONTEXT)
        return NF_OK;
    return result == DL_STOP ? NF_CANCELLED : NF_NO_MEMORY;
}
