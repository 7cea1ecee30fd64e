// wsd_scan_ticket.h: the scan ticket: what a client wants of a scan, and what it gets.
//
// A ticket is a plain value. A client may leave out any element, and gets the default for it. An
// unsupported value is replaced by the default too, unless the client insists on it ("MustHonor");
// then the whole ticket is invalid.
#pragma once

#include <array>
#include <cstdint>
#include <limits>
#include <span>
#include <string>

#include "common/network/xml/xml.h"

constexpr char wsd_scan_namespace[] = "http://schemas.microsoft.com/windows/2006/08/wdp/scan";

// In the order of the document. Lengths are in 1/1000 inch.
enum class wsd_scan_element : std::uint8_t {
    format,
    compression_quality,
    images_to_transfer,
    input_source,
    film_scan_mode,
    content_type,
    detects_size,
    input_width,
    input_height,
    auto_exposure,
    contrast,
    brightness,
    sharpness,
    scaling_width,
    scaling_height,
    rotation,
    region_x,
    region_y,
    region_width,
    region_height,
    color,
    x_resolution,
    y_resolution,
    count
};

// What an element may be: a keyword, whose value is its index, a number of a list, or one within
// limits.
struct wsd_scan_choice {
    std::span<const char *const> keywords;
    std::span<const int> numbers;
    int min = 0, max = 0;
    int preset = 0;  // an index, for keywords

    bool allows(int value) const;
};
const wsd_scan_choice &wsd_scan_get_choice(wsd_scan_element element);

// The values of `input_source` and of `color`.
enum wsd_scan_source : int { wsd_platen, wsd_adf };
enum wsd_scan_color : int { wsd_black_and_white, wsd_grayscale, wsd_rgb };

struct wsd_scan_ticket {
    struct value_t {
        bool is_given = false;
        bool must_honor = false;
        int value = 0;  // for keywords, their index
    };
    // The value of a text that is no keyword, or no number.
    static constexpr int unknown_value = std::numeric_limits<int>::min();

    int operator[](wsd_scan_element element) const { return at(element).value; }
    const value_t &at(wsd_scan_element element) const
    {
        return values[static_cast<std::size_t>(element)];
    }
    value_t &at(wsd_scan_element element) { return values[static_cast<std::size_t>(element)]; }

    std::string job_name, user_name, information;
    std::array<value_t, static_cast<std::size_t>(wsd_scan_element::count)> values{};
};

// Reads a "ScanTicket". A missing one gives an empty ticket.
wsd_scan_ticket wsd_scan_read_ticket(const xml_element_t *ticket);

// Completes the ticket, and replaces what isn't supported. False: it insists on something that
// isn't. `detail`, if wanted, gets the name of what the client left out: "JobName",
// "JobOriginatingUserName", or "JobDescription" for both; else null.
bool wsd_scan_validate_scan_ticket(wsd_scan_ticket &ticket, const char **detail = nullptr);

// What a client gets that says nothing.
wsd_scan_ticket wsd_scan_get_default_ticket();

// Write the content of a "ScanTicket", and of "DocumentFinalParameters", where attributes mark what
// the client didn't ask for. The prefix "wscn" is declared outside.
void wsd_scan_write_ticket(xml_writer &out, const wsd_scan_ticket &ticket);
void wsd_scan_set_doc_final_parameters(xml_writer &out, const wsd_scan_ticket &requested,
                                       const wsd_scan_ticket &valid);
