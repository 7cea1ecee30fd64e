// hand_out.h: how the getters of the hardware's configuration return a record.
#pragma once

#include <cstddef>

#include "common/base/debug/assert.h"
#include "common/devices/config/hwconfig.h"

template <typename T>
int hand_out(const T *record, const T **config)
{
    DBG_ASSERT(NULL != config);
    *config = record;
    return OK;
}
