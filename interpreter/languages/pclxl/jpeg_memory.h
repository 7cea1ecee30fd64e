// jpeg_memory.h: makes a decoder of libjpeg take its buffers from the interpreter's pool.
#pragma once

#include <cstddef>
#include <cstdio>

// After <cstdio>, on which it depends.
#include <jpeglib.h>

class XLjpegMemory : jpeg_memory_mgr {
public:
    void install(jpeg_decompress_struct &jpeg);  // right after it was created

    // Before it is destroyed: frees all that it has allocated.
    void uninstall(jpeg_decompress_struct &jpeg);

private:
    static void *XLjpegAlloc(j_common_ptr jpeg, int pool, std::size_t size);

    template <class Element>
    static Element **allocate_rows(j_common_ptr jpeg, int pool, JDIMENSION width, JDIMENSION rows);

    jpeg_memory_mgr *replaced = nullptr;
    void *blocks = nullptr;  // each begins with a pointer to the next
};
