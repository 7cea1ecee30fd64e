// jpg2pdf_unwrap.cpp: finds the images of a document by the layout of pdf_writer.h. It is no
// general PDF parser, and trusts none of the file's numbers.
#include <charconv>
#include <optional>

#include "common/base/debug/assert.h"
#include "common/imaging/pdf/pdf_file.h"
#include "kits/board/cpu.h"

namespace {

// The last bytes of the file hold the offset of the cross-reference table, and the last bytes of
// the pages tree hold the page count.
constexpr std::uint32_t file_end_size = 30, tree_end_size = 60;
constexpr std::uint32_t escape_size = 4;  // a backslash and three octal digits
constexpr std::uint32_t longest_dictionary = 256 + escape_size * pdf_longest_name;

// What follows the first `token` in the text.
std::optional<std::string_view> after(std::string_view text, std::string_view token)
{
    const std::size_t place = text.find(token);
    return place != text.npos ? std::optional{text.substr(place + token.size())} : std::nullopt;
}

std::optional<std::uint32_t> number_after(std::string_view text, std::string_view token)
{
    const std::string_view digits = after(text, token).value_or("");
    std::uint32_t value = 0;
    const bool is_number = std::from_chars(digits.begin(), digits.end(), value).ec == std::errc{};
    return is_number ? std::optional{value} : std::nullopt;
}

// Copies what stands between a string's parentheses, and decodes its octal escapes. The copy is for
// mem_free(), or null when memory is short.
char *copy_name(std::string_view text)
{
    auto *name = static_cast<char *>(mem_calloc(1, text.size() + 1));
    for (char *next = name; name && !text.empty(); ++next) {
        const std::string_view digits = text.substr(1, escape_size - 1);
        unsigned code = 0;
        const char *end = std::from_chars(digits.begin(), digits.end(), code, 8).ptr;
        const bool is_escape = text[0] == '\\' && end != digits.begin();
        *next = is_escape ? static_cast<char>(code) : text[0];
        text.remove_prefix(is_escape ? end - text.begin() : 1);
    }
    return name;
}

class layout_reader {
public:
    layout_reader(pdf_id_t &pdf, std::uint32_t size) : pdf_{pdf}, size_{size} {}

    // Reads `length` bytes, longest_dictionary at most, or fewer at the end of the file. They last
    // until the next call.
    std::string_view text_at(std::uint32_t offset, std::uint32_t length)
    {
        // An offset that was counted back to before the start has wrapped, and is too large as
        // well.
        if (offset > size_ || std::fseek(pdf_.fp.get(), offset, SEEK_SET) != 0)
            return {};
        return {window_, std::fread(window_, 1, length, pdf_.fp.get())};
    }

    bool find_images();

private:
    bool find_xref();
    std::optional<std::uint32_t> count_pages();
    bool read_image(std::uint32_t object, pdf_id_t::image_entry &image);

    pdf_id_t &pdf_;
    std::uint32_t size_;
    std::uint32_t xref_offset_ = 0;
    char window_[longest_dictionary];
};

bool layout_reader::find_xref()
{
    const auto offset =
        number_after(text_at(size_ - file_end_size, file_end_size), "startxref\r\n");
    xref_offset_ = offset.value_or(0);
    return offset.has_value();
}

// The pages tree ends just before the cross-reference table, which must list the objects of all
// pages. Nothing for a damaged document.
std::optional<std::uint32_t> layout_reader::count_pages()
{
    const auto objects = number_after(text_at(xref_offset_, pdf_xref_line_size), "xref\r\n0 ");
    if (!objects || *objects >= (size_ - xref_offset_) / pdf_xref_line_size)
        return std::nullopt;
    const auto pages =
        number_after(text_at(xref_offset_ - tree_end_size, tree_end_size), "/Count ");
    if (!pages || pdf_first_page_object + std::uint64_t{pdf_objects_per_page} * *pages > *objects)
        return std::nullopt;
    return pages;
}

bool layout_reader::read_image(std::uint32_t object, pdf_id_t::image_entry &image)
{
    const auto offset =
        number_after(text_at(xref_offset_ + pdf_xref_line_offset(object), pdf_xref_line_size), "");
    const std::string_view window = offset ? text_at(*offset, longest_dictionary) : "";
    const auto data = after(window, "stream\r\n");
    if (!data)
        return false;
    const std::string_view dictionary = window.substr(0, window.size() - data->size());
    const auto length = number_after(dictionary, "/Length ");
    image.dataOffset = *offset + static_cast<std::uint32_t>(dictionary.size());
    if (!length || *length > size_ - image.dataOffset)
        return false;
    image.length = *length;

    const std::string_view name = after(dictionary, "/Imagename (").value_or("");
    const std::size_t end = name.find(')');
    if (end == name.npos || end == 0)
        return true;
    image.name = copy_name(name.substr(0, end));
    return image.name != nullptr;
}

bool layout_reader::find_images()
{
    if (!find_xref())
        return false;
    const auto pages = count_pages();
    if (!pages)
        return false;
    if (*pages == 0)
        return true;
    auto *table =
        static_cast<pdf_id_t::image_entry *>(mem_calloc(*pages, sizeof(pdf_id_t::image_entry)));
    if (!table)
        return false;
    pdf_.imageTable = {table, *pages};
    for (std::uint32_t page = 0; page < *pages; ++page) {
        cpu_relax();
        if (!read_image(pdf_first_page_object + pdf_objects_per_page * page + pdf_image_of_page,
                        table[page]))
            return false;
    }
    return true;
}

const pdf_id_t::image_entry &entry(std::uint32_t index, const pdf_id_t *pdf)
{
    DBG_ASSERT(pdf && index < pdf->imageTable.size());
    return pdf->imageTable[index];
}

int read_layout(pdf_id_t &pdf, std::uint32_t size)
{
    layout_reader reader{pdf, size};
    if (reader.text_at(pdf_signature_offset, pdf_signature.size()) != pdf_signature)
        return PDF_INVALID_FILE_ERROR;
    return reader.find_images() ? 0 : PDF_MEDIA_FORMAT_ERROR;
}

}  // namespace

pdf_id_t *jpg2pdf_unwrap_init(const char *pdf_filename, int *error)
{
    DBG_ASSERT(pdf_filename && error);
    input_file file{pdf_filename};
    mem_owner<pdf_id_t> pdf{new (mem_system) pdf_id_t{std::move(file.stream), JPG2PDF_MODE_UNWRAP}};
    const int result = file.error != 0 ? file.error
                       : pdf           ? read_layout(*pdf, file.size)
                                       : PDF_HANDLE_INIT_ERROR;
    if (result == 0)
        return pdf.release();
    *error = result;
    return nullptr;
}

std::uint32_t jpg2pdf_unwrap_get_image_count(const pdf_id_t *pdf)
{
    DBG_ASSERT(pdf);
    return static_cast<std::uint32_t>(pdf->imageTable.size());
}

std::uint32_t jpg2pdf_unwrap_get_image_size(std::uint32_t index, const pdf_id_t *pdf)
{
    return entry(index, pdf).length;
}

std::uint32_t jpg2pdf_unwrap_get_image_offset(std::uint32_t index, const pdf_id_t *pdf)
{
    return entry(index, pdf).dataOffset;
}

const char *jpg2pdf_unwrap_get_image_name(std::uint32_t index, const pdf_id_t *pdf)
{
    return entry(index, pdf).name;
}

std::uint32_t jpg2pdf_unwrap_get_image(std::uint32_t index, void *buffer, pdf_id_t *pdf)
{
    DBG_ASSERT(buffer && pdf);
    if (pdf->mode != JPG2PDF_MODE_UNWRAP ||
        std::fseek(pdf->fp.get(), entry(index, pdf).dataOffset, SEEK_SET) != 0)
        return 0;
    return static_cast<std::uint32_t>(
        std::fread(buffer, 1, entry(index, pdf).length, pdf->fp.get()));
}

int jpg2pdf_unwrap_close(pdf_id_t *pdf)
{
    DBG_ASSERT(pdf);
    mem_delete(pdf);
    return 0;
}
