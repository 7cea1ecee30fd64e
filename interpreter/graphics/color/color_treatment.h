// color_treatment.h: the tables by which colour treatments change sRGB colours.
#pragma once

#include <array>
#include <cstdint>

constexpr int CS_NODES = 17;  // along each side of the cube of colours

// Three bytes for each node, the last channel running fastest.
using csTreatmentTable = std::array<std::uint8_t, CS_NODES * CS_NODES * CS_NODES * 3>;

// Takes a csColorTreatment. Null for CS_UNCHANGED and RM_NoIntent.
const csTreatmentTable *csTreatment(int colorTreatment);

// Looks the three channels (0 to 255) up in the table, by tetrahedral interpolation, in place.
void csInterpolate(const csTreatmentTable &table, std::int32_t *pixel);
