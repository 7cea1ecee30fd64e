// remote_page.h: a page that goes to the host as one JPEG file. It is kept until it is whole, since
// its length is sent ahead of it.
#pragma once

#include <vector>

#include "common/base/memory/memory.h"
#include "common/scan/manager/scan_messages.h"

struct jpeg_session_t;

class remote_page {
public:
    struct piece {
        mem_owner<void> data;
        std::uint32_t length;
    };

    // Begins a page, adds each strip of rows, and ends the file. After a function has returned
    // false, the page can only be dropped. It holds the JPEG codec until it ends.
    [[nodiscard]] bool begin(const scan_page_size &size, std::uint32_t dpi);
    [[nodiscard]] bool add(const scan_rows &strip);
    [[nodiscard]] bool end();
    // Frees the file, or what there is of it.
    void drop();

    // The rows of all strips, with those below the page's end.
    std::uint32_t rows() const { return rows_; }
    // The finished file's length, and its data.
    std::uint32_t length() const { return length_; }
    std::vector<piece> &pieces() { return pieces_; }

private:
    bool open_compressor(const scan_page_size &size, std::uint32_t dpi);
    void close_compressor();
    void keep(const void *data, std::uint32_t length);

    scan_page_size size_{};
    jpeg_session_t *compressor_ = nullptr;
    std::vector<piece> pieces_;
    std::uint32_t length_ = 0;
    std::uint32_t rows_ = 0;
    bool has_failed_ = false;
};
