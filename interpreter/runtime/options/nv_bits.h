// nv_bits.h: the byte store as one string of bits.
//
// Bit p is bit 7 - p mod 8 of byte p div 8, so a field is a number stored most significant bit
// first that may cross bytes. Writing leaves the bits around the field as they are.
#pragma once

#include <cstdint>

// Fields of up to 32 bits. Setting one returns 0, and ignores higher bits of the value.
std::uint32_t OMnvGetField(int bitOffset, int width);
int OMnvSetField(std::uint32_t value, int bitOffset, int width);

// Any number of bits, packed from the buffer's first bit on. Return 0.
int OMnvReadBits(void *buffer, int bitOffset, int bitCount);
int OMnvWriteBits(const void *buffer, int bitOffset, int bitCount);
