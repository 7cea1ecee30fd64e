// usb_host_log.h: the log of the USB host port.
#pragma once

#include "common/base/debug/logger.h"

// Submodule 1 of the USB log; usb_log.h has submodule 0.
#define USB_HOST_LOG(level, ...) LOG_LINE(logger_id(LOG_USB_DEVICE, 1), level, __VA_ARGS__)
