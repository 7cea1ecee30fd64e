#include "interpreter/graphics/fill/span_output.h"

#include <cstdlib>

#include "interpreter/graphics/device/drawing.h"
#include "interpreter/graphics/device/state.h"

namespace {

constexpr int step_bits = 512;
constexpr int most_rows = step_bits - 7;  // the first row may have the last bit of a byte

// One side of a trapezon. It moves by at most two different steps, which differ by one.
struct trapezon_side {
    int start, last;
    int step, other_step;                  // equal until a second one has been seen
    std::uint8_t is_other[step_bits / 8];  // for each row, in the layout of DLtrapezon

    void begin(int x)
    {
        start = last = x;
        step = other_step = 0;
        std::ranges::fill(is_other, 0);
    }

    bool accepts(int x) const
    {
        int move = x - last;
        return move == step || move == other_step ||
               (step == other_step && std::abs(move - step) == 1);
    }

    void move_to(int x, int bit)
    {
        int move = x - std::exchange(last, x);
        if (move != step) {
            other_step = move;
            is_other[bit / 8] |= 1 << bit % 8;
        }
    }

    // The display list takes the smaller step, and bits that add one to it.
    void describe(int bytes, int &dx, const std::uint8_t *&bits)
    {
        dx = std::min(step, other_step);
        bits = step != other_step ? is_other : nullptr;
        if (other_step < step)
            for (int i = 0; i < bytes; ++i)
                is_other[i] = ~is_other[i];
    }
};

}  // namespace

struct NFtrapezon {
    int firstRow;  // in the context's pixels
    int height;
    trapezon_side left, right;

    void reset(int row, NFspan span)
    {
        firstRow = row;
        height = 1;
        left.begin(span.x0);
        right.begin(span.x1);
    }

    bool add(NFspan span)
    {
        if (height == 1) {
            left.step = left.other_step = span.x0 - left.last;
            right.step = right.other_step = span.x1 - right.last;
        } else if (height == most_rows || !left.accepts(span.x0) || !right.accepts(span.x1)) {
            return false;
        }
        // A step has the bit of the row that it starts from, which was the last one until now.
        int bit = (firstRow & 7) + height - 1;
        left.move_to(span.x0, bit);
        right.move_to(span.x1, bit);
        ++height;
        return true;
    }
};

NFspanOutput::NFspanOutput(PDIstate *state) : state(state), offset(-state->CurrentDevice.origin)
{
    offset.x += PDIRlongEdgeShift(state);
}

NFspanOutput::~NFspanOutput()
{
    for (NFtrapezon *trapezon : open)
        NFfree(trapezon, sizeof *trapezon);
}

void NFspanOutput::addRow(int row, std::span<const NFspan> spans)
{
    row += offset.y;
    if (std::ssize(spans) != open.size())
        return match_spans(row, spans);
    for (int i = 0; i < open.size(); ++i)
        extend(*open[i], row, spans[i]);
}

// Where the number of spans changes, a span continues the first trapezon that it touches.
void NFspanOutput::match_spans(int row, std::span<const NFspan> spans)
{
    bool merges =
        (state->CurrentDevice.flags & DEV_MERGES_SPANS) && successors.reserve(spans.size());
    NFtrapezon **above = open.begin();
    for (NFspan span : spans) {
        while (above != open.end() && (!merges || (*above)->right.last + 1 < span.x0))
            close(*above++);
        if (above != open.end() && (*above)->left.last <= span.x1 + 1) {
            extend(**above, row, span);
            successors.push(*above++);
        } else if (void *memory = merges ? NFalloc(sizeof(NFtrapezon)) : nullptr) {
            successors.push(new (memory) NFtrapezon);
            successors.back()->reset(row, span);
        } else {
            NFtrapezon line;
            line.reset(row, span);
            flush(line);
        }
    }
    while (above != open.end())
        close(*above++);
    open.swap(successors);
    successors.clear();
}

inline void NFspanOutput::extend(NFtrapezon &trapezon, int row, NFspan span)
{
    if (trapezon.add(span))
        return;
    flush(trapezon);
    trapezon.reset(row, span);
}

void NFspanOutput::close(NFtrapezon *trapezon)
{
    flush(*trapezon);
    NFfree(trapezon, sizeof *trapezon);
}

void NFspanOutput::flush(NFtrapezon &trapezon)
{
    // The first drawing creates the page, so a fill that paints nothing leaves it blank.
    if (!std::exchange(isPrepared, true))
        status = NFresultOfDrawing(PDIRprepareDrawing(state));
    if (status != NF_OK)
        return;

    DLtrapezon shape{trapezon.firstRow, trapezon.left.start + offset.x,
                     trapezon.right.start + offset.x, trapezon.height};
    trapezon.left.describe(shape.stepBytes(), shape.dxLeft, shape.leftBits);
    trapezon.right.describe(shape.stepBytes(), shape.dxRight, shape.rightBits);
    bool is_upright = !shape.dxLeft && !shape.dxRight && !shape.leftBits && !shape.rightBits;

    DLcontext &context = *state->CurrentDevice.context;
    if (shape.height == 1)
        status = NFresultOfDrawing(context.DrawXLine(shape.y, shape.xLeft, shape.xRight));
    else if (is_upright)
        status = NFresultOfDrawing(
            context.DrawRectangle(shape.xLeft, shape.y, shape.xRight, shape.lastRow()));
    else
        status = NFresultOfDrawing(context.DrawTrapezon(shape));
}
