#include "common/print/reports/pages/qr_code.h"

#include <cerrno>
#include <cstring>
#include <memory>

#include <qrencode.h>

#include "common/base/debug/dbg.h"
#include "common/base/memory/memory.h"

namespace {

constexpr int lowest_version = 8;
constexpr int case_sensitive = 1;
constexpr std::uint8_t dark_module = 1;
constexpr int row_alignment = 32;

// In page units. Wide symbols get the smaller modules.
constexpr int widest_coarse_symbol = 60;
constexpr int coarse_module = 16, fine_module = 12;

using qr_symbol = std::unique_ptr<QRcode, decltype(&QRcode_free)>;

int row_length(int width)
{
    return (width + row_alignment - 1) / row_alignment * row_alignment;
}

qr_symbol qr_encode(const char *text)
{
    return {QRcode_encodeString(text, lowest_version, QR_ECLEVEL_H, QR_MODE_8, case_sensitive),
            QRcode_free};
}

// Returns false when the bitmap is too small.
bool qr_symbol_to_bitmap(const QRcode &symbol, qr_bitmap &bitmap)
{
    const int width = symbol.width, stride = row_length(width);
    if (stride * width > std::ssize(bitmap.rows))
        return false;
    bitmap.width = static_cast<std::uint32_t>(width);
    for (int y = 0; y < width; ++y) {
        for (int x = 0; x < stride; ++x) {
            bool is_dark = x < width && (symbol.data[y * width + x] & dark_module);
            bitmap.rows[y * stride + x] = is_dark ? xl_black : xl_white;
        }
    }
    return true;
}

}  // namespace

int qr_string_to_bitmap(const char *text, qr_bitmap &bitmap)
{
    qr_symbol symbol = qr_encode(text);
    const int error = symbol ? ERANGE : errno;
    if (symbol && qr_symbol_to_bitmap(*symbol, bitmap))
        return 0;
    dbg_printf("Failed to encode the input data: %s\n", std::strerror(error));
    return -1;
}

ipage_image_params ipage_qr_image_setup(std::uint32_t width)
{
    const int rows = static_cast<int>(width), columns = row_length(rows);
    const int scale = rows <= widest_coarse_symbol ? coarse_module : fine_module;
    return {.source_width = columns,
            .source_height = rows,
            .destination_width = columns * scale,
            .destination_height = rows * scale};
}

bool ipage_draw_qr_code(ipage_writer &writer, int x, int y, const char *text)
{
    mem_owner<qr_bitmap> bitmap{new (mem_system) qr_bitmap};
    if (!bitmap) {
        dbg_printf("Failed to allocate memory.\n");
        return false;
    }
    if (qr_string_to_bitmap(text, *bitmap) != 0)
        return false;
    ipage_image_params image = ipage_qr_image_setup(bitmap->width);
    ipage_put_op(writer, xl_op::PushGS);
    ipage_put_image(writer, x, y, image, {bitmap->rows, image.source_width * bitmap->width});
    ipage_put_op(writer, xl_op::PopGS);
    return true;
}
