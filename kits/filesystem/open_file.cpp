/*
 * Moves data between a caller's buffer and the volume of an open file, and keeps the file's
 * position. Reads are cut to the file's size here, so the volume needn't look for the end. The
 * position advances by the count that the volume reports, and stays when it reports an error.
 */
#include "kits/filesystem/open_file.h"

#include <algorithm>
#include <cstdio>

#include "kits/filesystem/filesystem.h"
#include "kits/filesystem/times.h"

int fskit_read_from(fskit_open_file &file, void *buffer, std::uint32_t length)
{
    if (file.flags & fskit_write_only)
        return -fskit_bad_descriptor;
    if (file.position >= file.node->size)
        return 0;
    length = std::min(length, file.node->size - file.position);
    int count = file.volume->read(*file.node, file.position, buffer, length);
    if (count > 0)
        file.position += static_cast<std::uint32_t>(count);
    return count;
}

int fskit_write_to(fskit_open_file &file, const void *data, std::uint32_t length)
{
    if (!(file.flags & (fskit_write_only | fskit_read_write)))
        return -fskit_bad_descriptor;
    if (length == 0)
        return 0;
    if (file.flags & fskit_append)
        file.position = file.node->size;
    // Compares with the room that is left, as position plus length could overflow.
    if (length > static_cast<std::uint32_t>(fskit_largest_file) - file.position)
        return -fskit_too_large;
    // A seek may have gone behind the end: with a size of 100 and a position of 500, the file
    // first grows to 500.
    if (file.position > file.node->size) {
        if (int error = file.volume->set_length(*file.node, file.position); error < 0)
            return error;
    }
    file.node->modified = fskit_now();
    int count = file.volume->write(*file.node, file.position, data, length);
    if (count > 0)
        file.position += static_cast<std::uint32_t>(count);
    return count;
}

int fskit_seek_in(fskit_open_file &file, std::int32_t offset, int whence)
{
    std::int64_t position = offset;
    if (whence == SEEK_CUR)
        position += file.position;
    else if (whence == SEEK_END)
        position += file.node->size;
    else if (whence != SEEK_SET)
        return -fskit_invalid;
    if (position < 0 || position > fskit_largest_file)
        return -fskit_invalid;
    file.position = static_cast<std::uint32_t>(position);
    return static_cast<int>(position);
}
