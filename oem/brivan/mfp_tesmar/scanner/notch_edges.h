// notch_edges.h: finds the edges of the black mark beside the glass in a picture of it.
#pragma once

#include <cstdint>
#include <optional>
#include <span>

// Grey values: 0 is black.
constexpr unsigned notch_columns = 256;
constexpr unsigned notch_rows = 270;
using notch_image = std::span<const std::uint8_t, notch_rows * notch_columns>;

// The mark reaches into the picture from its lower left, so these are the edges that the picture
// shows.
struct notch_edges {
    unsigned upper;  // the mark's first row
    unsigned right;  // the first column beside it
};

// Both return nothing when an edge is missing.

// By the step from a row, and from a column, to the next.
std::optional<notch_edges> smech_notch_edges_by_step(notch_image image);
// By the difference to the brightness well before the edge: finds blurred edges, too.
std::optional<notch_edges> smech_notch_edges_by_level(notch_image image);
