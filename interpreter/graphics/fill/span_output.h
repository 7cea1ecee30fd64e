// span_output.h: sends the spans of a fill to the drawing context.
//
// Spans of successive rows whose ends move steadily are merged into a trapezon, which takes a bit
// for each row and side in the display list instead of an entry for each row.
#pragma once

#include <span>

#include "interpreter/graphics/fill/scan_line.h"

struct NFtrapezon;

class NFspanOutput {
public:
    explicit NFspanOutput(PDIstate *state);
    NFspanOutput(const NFspanOutput &) = delete;
    ~NFspanOutput();

    // Takes every row in turn, also those without spans.
    void addRow(int row, std::span<const NFspan> spans);

    // Draws the trapezons that are still open.
    void finish() { addRow(0, {}); }

    // Nothing is drawn after the first failure.
    NFresult result() const { return status; }

private:
    void match_spans(int row, std::span<const NFspan> spans);
    void extend(NFtrapezon &trapezon, int row, NFspan span);
    void close(NFtrapezon *trapezon);
    void flush(NFtrapezon &trapezon);

    PDIstate *const state;
    PDIipoint offset;  // from device space to the context's pixels
    bool isPrepared = false;
    NFresult status = NF_OK;
    NFarray<NFtrapezon *> open, successors;  // from left to right
};
