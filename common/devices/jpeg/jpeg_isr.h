// jpeg_isr.h: the codec's interrupt, which becomes events of the open device.
#pragma once

#include "common/devices/jpeg/jpeg_dev.h"

// Gives the interrupt line to the device. It stays masked until jpeg_enable_isr(). Both functions
// post what is pending already.
void jpeg_attach_isr(jpeg_dev_desc_t &dev);
void jpeg_enable_isr(jpeg_dev_desc_t &dev);
void jpeg_disable_isr(const jpeg_dev_desc_t *dev);
// Masks the line and takes its handler away.
void jpeg_release_irq();

// Take the line away from the driver for the self-test, and give it back. Return how often it was
// taken.
int jpegdrvr_push();
int jpegdrvr_pop();

// The text lasts until the next call.
const char *jpeg_events_text(std::uint32_t events);
