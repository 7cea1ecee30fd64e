/*
 * Opens files for reading and hands out their contents as spans in place, without copying. Each
 * opening goes through open_file, which gives a PDIfile only when both the handle and the bytes
 * were obtained. The PDIfile owns the handle alone: a move passes it on and the last holder closes
 * it, while the span outlives it. Names that belong in a directory are checked by
 * openMassStorageFile first.
 */
#include "interpreter/fonts/files/font_files.h"

#include <cstdio>
#include <utility>

#include "interpreter/runtime/debug/dbg.h"
#include "interpreter/runtime/files/fs.h"
#include "interpreter/runtime/files/fs_rom.h"

namespace {

constexpr char built_in_volume[] = {ROM_DEVICE_ID, 0};  // as a text of device ids

PDIfile open_file(const char *path)
{
    int handle = FSopenf(path, FS_READ);
    if (!handle)
        return {};
    FSstatus status;
    const std::uint8_t *contents = nullptr;
    if (FSstatusFile(handle, status) == FS_SUCCESS)
        contents = fsLocate(handle, status.size);
    else
        DBGwarn(DBGPDI1FONTS, "openMassStorageFile: FSstatusFile() failed on file %s\n", path);
    if (contents)
        return {handle, {contents, status.size}};
    // No PDIfile has taken the handle yet, so it must be closed here.
    FSclose(handle);
    return {};
}

}  // namespace

PDIfile::PDIfile(PDIfile &&other) noexcept
    : handle(std::exchange(other.handle, 0)), bytes(other.bytes)
{
}

PDIfile &PDIfile::operator=(PDIfile other) noexcept
{
    // The old handle goes to the parameter, whose destructor closes it; the bytes need no swap, as
    // nothing is freed through them.
    std::swap(handle, other.handle);
    bytes = other.bytes;
    return *this;
}

PDIfile::~PDIfile()
{
    if (handle && FSclose(handle) != FS_SUCCESS)
        DBGwarn(DBGPDI1FONTS, "PDI1closeFile: FSclose failed.\n");
}

PDIfile openMassStorageFile(std::string_view directory, std::string_view name)
{
    // A null character would end the path early for FSopenf, which takes a C string.
    bool is_plain = name.find("..") == name.npos && name.find('\0') == name.npos;
    if (!is_plain || directory.size() + name.size() > FSmaxName)
        return {};
    // The zeros end the path, since copy() adds no terminator.
    char path[FSmaxName + 1]{};
    directory.copy(path, directory.size());
    name.copy(path + directory.size(), name.size());
    return open_file(path);
}

PDIfile PDI1openFontFile(std::string_view name)
{
    return openMassStorageFile("/fonts/", name);
}

PDIfile PDI1openPCLMacroFile(std::string_view name)
{
    return openMassStorageFile("/pcl/macros/", name);
}

PDIfile PDI1openXLMacroFile(std::string_view name)
{
    return openMassStorageFile("/pclxl/macros/", name);
}

bool PDI1scanBitmapFiles(bool (*add)(const char *name, byte_span contents))
{
    FSstatus status;
    FSsearch search;
    FSerror error = fsFindFirst(built_in_volume, "*.bmf", status, search);
    // The temporary PDIfile is closed after `add` returns. A file that can't be opened is passed
    // with empty contents.
    for (; error == FS_SUCCESS; error = fsFindNext(status, search))
        if (!add(status.name, open_file(status.name).contents()))
            return false;
    if (error == FS_NOTFOUND)
        return true;
    BIOSprintf("\aPDIfscan got hosed, err = %d\n", error);
    DBGstop();
}

// The file begins with "PFR", has CR LF at 6, and ends with its size in three bytes and "$PFR$".
byte_span PDI1openPFRFile(const char *name)
{
    constexpr std::size_t trailer_size = 8;
    // Closed on return, but the span stays valid, as PDIfile::contents() promises.
    PDIfile file = open_file(name);
    std::string_view text = as_text(file.contents());
    if (!file)
        DBGwarn(DBGFONTFUSION, "Font Fusion Fatal:Cannot open portable document file %s\n", name);
    else if (text.size() < 2 * trailer_size || !text.starts_with("PFR") ||
             text.substr(6, 2) != "\r\n" || !text.ends_with("$PFR$"))
        DBGwarn(DBGFONTFUSION, "Font Fusion Fatal: %s is not a PFR\n", name);
    else if (byte_reader(file.contents().last(trailer_size)).be24() != text.size())
        DBGwarn(DBGFONTFUSION, "Font Fusion Fatal: file size inconsitency %s\n", name);
    else
        return file.contents();
    return {};
}
