/*
 * Reads a file through one input buffer and hands out its bytes, inflated if the file starts with
 * the gzip magic. The constructor fills the buffer and decides that once; read() then empties and
 * refills it, leaving gzip data to inflate_some(). The first fault is kept in error_ and ends all
 * further reading.
 */
#include "common/files/archives/gz_file.h"

#include <algorithm>
#include <cstring>

#include "common/files/archives/z_memory.h"
#include "common/files/syscalls/gloss.h"

gz_file::gz_file(const char *path)
    : descriptor_{gloss_open(path, gloss_read_only)}, stream_{z_stream_in_memory()}
{
    if (!is_open() || !fill())
        return;
    compressed_ = stream_.avail_in >= gzip_magic.size() &&
                  std::memcmp(stream_.next_in, gzip_magic.data(), gzip_magic.size()) == 0;
    if (compressed_ && inflateInit2(&stream_, gzip_window) != Z_OK)
        fail("out of memory");
    in_member_ = compressed_;
}

gz_file::~gz_file()
{
    if (compressed_)
        inflateEnd(&stream_);
    if (is_open())
        gloss_close(descriptor_);
}

int gz_file::read(void *buffer, std::uint32_t length)
{
    if (error_)
        return -1;
    stream_.next_out = static_cast<Bytef *>(buffer);
    stream_.avail_out = length;
    while (stream_.avail_out > 0 && (stream_.avail_in > 0 || fill())) {
        if (compressed_) {
            if (inflate_some() < 0)
                return -1;
            continue;
        }
        std::uint32_t count = std::min(stream_.avail_in, stream_.avail_out);
        std::memcpy(stream_.next_out, stream_.next_in, count);
        stream_.next_in += count;
        stream_.avail_in -= count;
        stream_.next_out += count;
        stream_.avail_out -= count;
    }
    // Comes before the next check, which would replace a file error with its own text.
    if (error_)
        return -1;
    if (stream_.avail_out > 0 && in_member_)
        return fail("unexpected end of file");
    return static_cast<int>(length - stream_.avail_out);
}

int gz_file::inflate_some()
{
    if (!in_member_) {
        // One byte decides, as the next may not be in the buffer yet; inflate() checks the rest.
        if (*stream_.next_in != gzip_magic[0])
            return drop_rest();
        inflateReset(&stream_);
        in_member_ = true;
    }
    int status = inflate(&stream_, Z_NO_FLUSH);
    if (status == Z_STREAM_END)
        in_member_ = false;
    else if (status != Z_OK)
        return fail(stream_.msg ? stream_.msg : zError(status));
    return 0;
}

// Whatever follows the last member is padding.
int gz_file::drop_rest()
{
    // Ends with avail_in at 0, so the loop in read() stops too.
    while (fill())
        ;
    return error_ ? -1 : 0;
}

// Overwrites the buffer, so unread input in it is lost.
bool gz_file::fill()
{
    int count = gloss_read(descriptor_, input_, sizeof(input_));
    if (count < 0)
        fail("file error");
    stream_.next_in = input_;
    stream_.avail_in = static_cast<uInt>(std::max(count, 0));
    return count > 0;
}

int gz_file::fail(const char *error)
{
    // Keeps the pointer alone, so the text must outlive the object.
    error_ = error;
    return -1;
}
