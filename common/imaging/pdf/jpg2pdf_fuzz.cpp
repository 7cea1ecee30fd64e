// Whatever a document holds, the reader refuses it or delivers its images whole, and gives all
// memory back. Seed it with documents of the writer.
#include <cstdlib>
#include <cstring>
#include <vector>

#include "common/files/syscalls/gloss.h"
#include "common/files/ufs/ufs.h"
#include "common/files/whole_files/files.h"
#include "common/imaging/pdf/jpg2pdf.h"
#include "kits/filesystem/filesystem.h"
#include "ports/filesystem/fs_init.h"
#include "testing/bare_board.h"

namespace {

constexpr char path[] = "/tmp/in.pdf";

void read_images(byte_span document)
{
    int error = 0;
    pdf_id_t *pdf = jpg2pdf_unwrap_init(path, &error);
    if (!pdf)
        return;
    for (std::uint32_t i = 0; i < jpg2pdf_unwrap_get_image_count(pdf); ++i) {
        const std::uint32_t size = jpg2pdf_unwrap_get_image_size(i, pdf);
        std::vector<std::uint8_t> image(size + 1);  // an empty image needs a buffer, too
        if (jpg2pdf_unwrap_get_image(i, image.data(), pdf) != size ||
            std::memcmp(image.data(), document.data() + jpg2pdf_unwrap_get_image_offset(i, pdf),
                        size) != 0)
            std::abort();
    }
    jpg2pdf_unwrap_close(pdf);
}

}  // namespace

extern "C" int LLVMFuzzerInitialize(int *, char ***)
{
    start_bare_board();
    ufs_init();
    fskit_start_fat();
    fskit_start_ram();
    return file_system_init_ram_storage("tmp");
}

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t *data, std::size_t size)
{
    gloss_unlink(path);
    file_write_all(path, data, size);
    const std::uint32_t in_use = mlimiter_by_name("syslimiter")->current;
    read_images({data, size});
    if (mlimiter_by_name("syslimiter")->current != in_use)
        std::abort();
    return 0;
}
