// jpeg_parser.h: prints a JPEG file as one grey page. It runs in the raster parser's thread.
//
// The picture is centred inside margins of 5 mm, and made to fit them unless the ticket asks for
// another scaling. Unless the ticket gives an orientation, one that is wider than high is turned
// clockwise.
#pragma once

#include <string_view>

class parser_job;

constexpr std::string_view jpeg_signature = "\xFF\xD8\xFF";

// Prints one photo, from its signature on, and skips the files that a camera has appended to it.
// When these were removed and another photo follows, that is printed, too. Returns whether all
// pages were sent.
bool jpeg_print_picture(parser_job &job);
