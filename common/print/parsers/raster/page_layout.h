// page_layout.h: which paper an image is printed on, and where on it. Lengths are in the engine's
// dots, and positions count from the paper's top left corner.
#pragma once

#include <cstdint>

#include "common/pages/job/print_job_info.h"

struct dot_size {
    std::int64_t width = 0;
    std::int64_t height = 0;
};

struct dot_rect {
    std::int64_t left = 0;
    std::int64_t top = 0;
    std::int64_t width = 0;
    std::int64_t height = 0;

    bool is_empty() const { return width <= 0 || height <= 0; }
};

// Its value is the number of quarter turns clockwise.
enum class page_turn : std::uint8_t { none, clockwise, half, counterclockwise };

constexpr bool swaps_sides(page_turn turn)
{
    return turn == page_turn::clockwise || turn == page_turn::counterclockwise;
}

// Where a part of an area lies after the whole area has been turned.
dot_rect turned(dot_rect part, dot_size area, page_turn turn);

struct paper_choice {
    media_size_t size;
    media_dims dims;
};

struct page_layout {
    paper_choice paper;
    page_turn turn = page_turn::none;
    dot_rect image;  // all of it, turned and scaled; it may reach beyond the paper

    // The part of the image that the engine can print.
    dot_rect visible() const;
};

// The ticket's paper, or else that of the print settings.
paper_choice layout_ticket_paper(const print_ticket &ticket);

// Centres an image on the paper, inside margins of 5 mm. It keeps its proportions: "fit" makes all
// of it show, "fill" makes it cover the room, "none" keeps its size, and the automatic kinds keep
// its size unless it is larger than the paper.
dot_rect layout_place(media_dims paper, dot_size image, print_scaling scaling);

// For a page that the host has laid out, of which `image` is the part that has pixels. It gets the
// ticket's paper or its own, is turned if it lies across that, and is scaled only if the sizes
// differ.
page_layout layout_host_page(dot_size page, dot_rect image, const print_ticket &ticket);
