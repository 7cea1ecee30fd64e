// scan_pdf.h: scanned pages as a PDF document. Each JPEG file stays as it is, on a page of the
// picture's true size.
#pragma once

#include <span>
#include <string>

constexpr std::size_t pdf_most_pages = 1000;

// Makes a page of each JPEG file, and deletes the file at once, so that the volume never holds all
// pages twice. Returns 0, or -1 when a file is missing or no scanned page, when there are more than
// `pdf_most_pages`, or when the volume is full. Then there is no document, and the files that were
// in it already are lost.
int PDF_ToFile(std::span<const std::string> jpeg_paths, const char *pdf_path);
