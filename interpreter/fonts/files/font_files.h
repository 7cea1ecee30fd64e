// font_files.h: opens the files of fonts and macros. They are read in place.
#pragma once

#include <string_view>

#include "common/base/bytes/byte_reader.h"

// An open file of the interpreter's file system, which is closed when this goes.
class PDIfile {
public:
    PDIfile() = default;
    PDIfile(int handle, byte_span contents) : handle(handle), bytes(contents) {}
    PDIfile(PDIfile &&other) noexcept;
    PDIfile &operator=(PDIfile other) noexcept;
    ~PDIfile();

    explicit operator bool() const { return handle != 0; }

    // The bytes stay valid while the file system is up, also after the file is closed.
    byte_span contents() const { return bytes; }

private:
    int handle = 0;
    byte_span bytes;
};

// No file when it doesn't exist, or the name is too long or would lead out of the directory, which
// ends with a slash.
PDIfile openMassStorageFile(std::string_view directory, std::string_view name);
PDIfile PDI1openFontFile(std::string_view name);
PDIfile PDI1openPCLMacroFile(std::string_view name);
PDIfile PDI1openXLMacroFile(std::string_view name);

// Calls `add` with each built-in bitmap font file, until it returns false. Returns false then.
bool PDI1scanBitmapFiles(bool (*add)(const char *name, byte_span contents));

// A file of resident outline fonts. Empty, after a message, when it is missing or damaged.
byte_span PDI1openPFRFile(const char *name);
