// nv_store.h: the bytes in which the option manager keeps its stored defaults.
//
// The store is ordinary memory, cleared when it is opened: defaults last as long as the
// interpreter.
#pragma once

// Opens the first `size` bytes. Returns 1, or 0 when the store isn't that large.
int NVPrologue(int size);
void NVEpilogue();  // only warns that it was called; the store stays open

// An offset outside the opened bytes is reported and reads nothing.
void NVReadBytes(int offset, void *buffer, int count);
// Writing outside the store, or before it is open, is fatal.
void NVWriteBytes(int offset, const void *data, int count);
