// qr_code.h: a text as a QR code on a report page: version 8 or higher, error correction level H.
#pragma once

#include <cstdint>

#include "common/print/reports/writer/writer.h"

// One grey byte for each module. Rows are filled up with white to a multiple of 32 bytes.
struct qr_bitmap {
    std::uint32_t width;  // in modules
    std::uint8_t rows[32 * 1024 - sizeof width];
};

// Returns 0, or -1 with a log line when the text is too long or memory is short.
int qr_string_to_bitmap(const char *text, qr_bitmap &bitmap);

// How a bitmap of that width is drawn.
ipage_image_params ipage_qr_image_setup(std::uint32_t width);

// Draws the code with its top left corner at (x, y). The caller keeps four modules (at most 64
// user units) around it white. Returns false, and draws nothing, when the text can't be encoded or
// memory is short.
bool ipage_draw_qr_code(ipage_writer &writer, int x, int y, const char *text);
