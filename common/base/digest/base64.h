// base64.h: bytes as text in the alphabet of RFC 4648, and back.
//
// Decoders pass over blanks, line breaks and whatever else comes before "0" in ASCII, except "+"
// and "/", which are digits. Any other character that isn't in the alphabet makes the text invalid,
// and so does one behind a pad in the same group of four.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

// --- streams

// Returns the next byte, or -1 at the end.
using base64_source = int (*)(void *context);
// Takes a byte, or drops it when there is no room.
using base64_sink = void (*)(std::uint8_t byte, void *context);

// Returns the number of characters made.
int base64_encode_stream(base64_source source, void *source_context, base64_sink sink,
                         void *sink_context);
// Returns the number of bytes in the text, whether the sink had room or not; or -1 for an invalid
// text, of which the sink then has the beginning. Ignores a last group that isn't complete.
int base64_decode_stream(base64_source source, void *source_context, base64_sink sink,
                         void *sink_context);

// Memory as a source or a sink.
struct base64_input {
    const std::uint8_t *next;
    std::size_t left;
};
struct base64_output {
    std::uint8_t *next;
    int room;  // -1: no limit
};
int base64_read_memory(void *input);
void base64_write_memory(std::uint8_t byte, void *output);

// --- buffers, which must be large enough: 4 characters for each 3 bytes begun, and back

// Writes no NUL. Returns the number of characters.
int base64_encode_to(char *output, const void *data, std::size_t length);
// May decode a text in its own place. Returns the number of bytes, or -1 for an invalid text.
int base64_decode_string(void *output, const char *text);

// --- new texts

std::string base64_text(std::string_view data);

// These end with a NUL and are for mem_free(). They are null when memory is short.

char *base64_encode_alloc(const void *data, std::size_t length);
// Null for an invalid text as well. Skips no blanks, and needs no pads.
char *base64_decode_alloc(const char *text, std::size_t length);

// Registers the "base64" commands for memory.
void base64_cmd_register();
