// usb_log.h: the log of the USB device port.
#pragma once

#include "common/base/debug/logger.h"

#define USB_LOG(level, ...) LOG_LINE(logger_id(LOG_USB_DEVICE), level, __VA_ARGS__)
