// multipart_fixture.h: a body for a multipart_reader, as it comes from a connection.
#pragma once

#include <algorithm>

#include "common/network/web/multipart.h"

// The body arrives in pieces of at most so many bytes.
inline multipart_reader::source in_pieces(std::string_view body, std::size_t piece_size)
{
    return [=](std::span<char> buffer) mutable {
        std::size_t length = body.copy(buffer.data(), std::min(piece_size, buffer.size()));
        body.remove_prefix(length);
        return static_cast<int>(length);
    };
}
