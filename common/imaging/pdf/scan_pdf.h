// scan_pdf.h: scanned pages as a PDF document. Each JPEG file stays as it is, on a page of the
// picture's true size.
#pragma once

#include <span>
#include <string>

constexpr std::size_t pdf_most_pages = 1000;

// Deletes each JPEG file once it is in the document, so that the volume never holds both. Returns 0
// or -1; then there is no document.
int PDF_ToFile(std::span<const std::string> jpeg_paths, const char *pdf_path);
