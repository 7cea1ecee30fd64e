// artwork.h: draws the logo, the demo page and the page of the Wi-Fi wizard.
#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

struct ipage_writer;

// A piece of a page, which draws the maker's mark at its top right.
void write_logo(ipage_writer &writer);

// A whole job. It fits both A4 and Letter.
void write_demo_page(ipage_writer &writer, std::string_view series);

// The body of a page: the instructions around the login of the printer's own Wi-Fi network.
void write_wizard_page(ipage_writer &writer, bool is_chinese);

// Mountains in the mist, one byte a pixel: 0 is black.
std::vector<std::uint8_t> demo_picture(int width, int height);
