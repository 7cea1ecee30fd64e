/*
 * Takes in downloaded fonts and characters. A Begin operator stores the font's name in `download`,
 * where the operators that follow find it. A header is gathered piece by piece and parsed at its
 * end, while a character goes to the font code as soon as it is read.
 */
#include "interpreter/languages/pclxl/font_download.h"

#include "interpreter/languages/pclxl/attributes.h"
#include "interpreter/languages/pclxl/errors.h"
#include "interpreter/languages/pclxl/graphics_state.h"
#include "interpreter/languages/pclxl/reader.h"
#include "interpreter/languages/pclxl/text.h"

namespace {

using enum XLattr;

constexpr std::size_t shortest_header = 8;
constexpr std::uint32_t largest_outline = 65535;
constexpr std::uint8_t bitmap_format = 0;  // the first byte of a character's data

struct font_download {
    XLFontName name() const { return {name_bytes.bytes(), name_is_two_byte}; }

    XLbuffer name_bytes;
    bool name_is_two_byte;
    // Grows with each ReadFontHeader; its contents are looked at only in doEndFontHeader().
    XLbuffer header;
} download;

bool begin_download()
{
    // Without this, header bytes of a download that was broken off would stand before the new
    // ones.
    XLendFontDownload();
    XLFontName name = XLgetAttrFontName();
    download.name_is_two_byte = name.twoByte;
    return download.name_bytes.append(name.bytes);
}

}  // namespace

void doBeginFontHeader()
{
    XLgetAttrUbyte(FontFormat, 0);
    if (begin_download() && XLSearchMassFont(download.name()) != XL_NO_FONT)
        XLreportFont(XLfontResult::FontNameAlreadyExists, download.name());
}

void doReadFontHeader()
{
    std::uint16_t length = XLgetAttrUint16(FontHeaderLength);
    if (XLexpectData(length))
        download.header.appendInput(length);
}

void doEndFontHeader()
{
    // A view into `download`, which must therefore not be cleared until the font is read and its
    // result reported.
    byte_span header = download.header.bytes();
    if (XLcheck(header.size() >= shortest_header, XLerror::MissingData))
        XLreportFont(XLreadfontheader(header, download.name()), download.name());
    XLendFontDownload();
}

void doBeginChar()
{
    if (begin_download())
        XLreportFont(XLbegincharfont(download.name()), download.name());
}

void doReadChar()
{
    std::uint16_t code = XLgetAttrUbyteOrUint16(CharCode);
    std::uint32_t size = XLgetAttr(CharDataSize, {XL_UINT16, XL_UINT32})[0];
    XLbuffer data;
    // An empty character stops here, before its first byte is read below.
    if (!XLexpectData(size) || !XLcheck(size > 0, XLerror::MissingData) || !data.appendInput(size))
        return;
    // A character of 70000 bytes passes if its first byte is 0, and is refused otherwise.
    if (XLcheck(data.bytes()[0] == bitmap_format || size <= largest_outline,
                XLerror::IllegalAttributeValue))
        XLreportFont(XLreadchar(data.bytes(), code), download.name(), code);
}

void doRemoveFont()
{
    XLFontName name = XLgetAttrFontName();
    if (XLfailed())
        return;
    // Looked up before the removal, after which the name may no longer lead to the id.
    int id = XLSearchMassFont(name);
    XLfontResult result = XLremovefont(name, XLgs.font);
    if (result == XLfontResult::NoProblem)
        XLforgetFont(id);
    XLinvalidateFont();
    XLreportFont(result, name);
}

void XLendFontDownload()
{
    XLendcharfont();
    download = {};
}
