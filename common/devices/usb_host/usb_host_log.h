// usb_host_log.h: the log of the USB host port.
#pragma once

#include "common/base/debug/logger.h"

#define USB_HOST_LOG(level, ...) LOG_LINE(logger_id(LOG_USB_DEVICE, 1), level, __VA_ARGS__)
