#include "interpreter/graphics/color/color_treatment.h"

#include <algorithm>

#include "interpreter/graphics/color/color_state.h"

namespace {

constexpr int last_node = CS_NODES - 1;

struct color {
    int channels[3];
};

// The grays on every second node from black to white, and the pure red, green and blue.
struct treatment {
    int grays[9];
    color pure[3];
};

constexpr treatment brighter = {{0, 67, 121, 155, 181, 196, 211, 227, 255},
                                {{{254, 0, 103}}, {{90, 255, 0}}, {{0, 140, 254}}}};
constexpr treatment vivid = {{0, 18, 41, 71, 117, 148, 187, 230, 255},
                             {{{204, 21, 44}}, {{67, 182, 62}}, {{38, 6, 73}}}};
constexpr treatment deep = {{0, 18, 41, 71, 117, 148, 187, 230, 255},
                            {{{218, 72, 58}}, {{61, 188, 66}}, {{51, 9, 104}}}};

int gray_at(const treatment &how, int node)
{
    return (how.grays[node / 2] + how.grays[(node + 1) / 2]) / 2;
}

// Each colour is some of one pure colour, some of a mix of two and some white. How much there is of
// each follows the grays, so that these come out exactly.
int node_value(const treatment &how, const int (&node)[3], int channel)
{
    int order[3] = {0, 1, 2};
    std::sort(order, order + 3, [&](int a, int b) { return node[a] > node[b]; });
    int high = gray_at(how, node[order[0]]);
    int middle = gray_at(how, node[order[1]]);
    int low = gray_at(how, node[order[2]]);
    int pure = how.pure[order[0]].channels[channel];
    int mixed = std::min(pure + how.pure[order[1]].channels[channel], 255);
    return ((high - middle) * pure + (middle - low) * mixed + low * 255) / 255;
}

// The colour as it is, but for rounding: up to one level darker.
int plain_value(const int (&node)[3], int channel)
{
    return std::max(16 * node[channel] - 1, 0);
}

template <class Value>
csTreatmentTable make_table(Value value)
{
    csTreatmentTable table{};
    std::size_t at = 0;
    for (int i = 0; i < CS_NODES; ++i)
        for (int j = 0; j < CS_NODES; ++j)
            for (int k = 0; k < CS_NODES; ++k)
                for (int channel = 0; channel < 3; ++channel)
                    table[at++] = static_cast<std::uint8_t>(value({i, j, k}, channel));
    return table;
}

csTreatmentTable make_table(const treatment &how)
{
    return make_table(
        [&how](const int (&node)[3], int channel) { return node_value(how, node, channel); });
}

}  // namespace

const csTreatmentTable *csTreatment(int colorTreatment)
{
    // From CS_BRIGHTER to CS_DEEP.
    static const csTreatmentTable tables[] = {
        make_table(brighter),
        make_table(plain_value),
        make_table(vivid),
        make_table(deep),
    };
    if (colorTreatment < CS_BRIGHTER || colorTreatment > CS_DEEP)
        return nullptr;
    return &tables[colorTreatment - CS_BRIGHTER];
}

// Walks from the cell's lowest node to its highest, along the channel that lies highest in the cell
// first.
void csInterpolate(const csTreatmentTable &table, std::int32_t *pixel)
{
    struct {
        int weight;  // of 256: how far the value lies from the lower node to the higher one
        int step;    // to the higher node
    } axes[3];
    int strides[3] = {CS_NODES * CS_NODES * 3, CS_NODES * 3, 3};
    int at = 0;
    for (int i = 0; i < 3; ++i) {
        int value = pixel[i];
        int node = value == 255 ? last_node : value >> 4;
        at += node * strides[i];
        // Nodes are 255 / 16 apart, hardly less than 16: `node` makes up for the difference.
        axes[i] = {value == 255 ? 0 : 16 * (value & 15) + node, node == last_node ? 0 : strides[i]};
    }
    std::sort(axes, axes + 3, [](const auto &a, const auto &b) { return a.weight > b.weight; });
    int sums[3];
    for (int channel = 0; channel < 3; ++channel)
        sums[channel] = 256 * table[at + channel];
    for (const auto &axis : axes) {
        for (int channel = 0; channel < 3; ++channel)
            sums[channel] += axis.weight * (table[at + axis.step + channel] - table[at + channel]);
        at += axis.step;
    }
    for (int channel = 0; channel < 3; ++channel)
        pixel[channel] = sums[channel] >> 8;
}
