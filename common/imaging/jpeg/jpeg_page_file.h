// jpeg_page_file.h: a page becomes a JPEG file while its rows arrive.
//
//     begin, add_rows ..., end
//
// There is no half file: unless end() returns true, the file is deleted, by drop() at the latest.
// The codec belongs to the page from begin() on, so another compressor waits for its end.
#pragma once

#include <string>

#include "common/devices/jpeg/session/jpeg_session.h"

class jpeg_page_file {
public:
    struct format {
        int width, height;  // of the picture; its rows may come longer
        int planes;         // 1: grey, 3: RGB
        int dpi;
        std::uint8_t quality;  // 1 to 100
    };

    jpeg_page_file() = default;
    ~jpeg_page_file() { drop(); }
    jpeg_page_file(const jpeg_page_file &) = delete;

    // After one of these has returned false, the others do too, until the next begin().
    [[nodiscard]] bool begin(std::string path, const format &format);
    // `row_pixels` is the length of the rows in `data`. Rows beyond the page's height are left out.
    // If the last one comes early, the page is filled up with white.
    [[nodiscard]] bool add_rows(const void *data, int row_pixels, int rows, bool is_last);
    // Returns false for a page without rows, too.
    [[nodiscard]] bool end();

    // Gives up a page that hasn't ended. Does nothing when there is none.
    void drop();

private:
    void write(byte_span coded);

    std::string path_;
    int file_ = -1;
    jpeg_session_t *compressor_ = nullptr;
    bool is_complete_ = false;
    bool has_failed_ = true;
};
