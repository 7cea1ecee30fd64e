#include "common/files/whole_files/files.h"

#include <algorithm>

#include "common/base/memory/memory.h"
#include "common/files/syscalls/gloss.h"

namespace {

constexpr std::uint64_t largest_file = INT32_MAX;

// Closes a file at the end of its scope.
struct open_file {
    int descriptor;
    ~open_file()
    {
        if (descriptor >= 0)
            gloss_close(descriptor);
    }
};

}  // namespace

int file_write_all(const char *path, const void *data, std::uint64_t length)
{
    if (!path || length == 0)
        return file_no_argument;
    int file = gloss_open(path, gloss_write_only | gloss_create | gloss_append);
    if (file < 0)
        return file_not_opened;
    int written =
        gloss_write(file, data, static_cast<std::uint32_t>(std::min(length, largest_file)));
    bool closed = gloss_close(file) == 0;
    return closed && written >= 0 && static_cast<std::uint64_t>(written) == length
               ? 0
               : file_not_written;
}

int readfile_into_ram(const char *path, char **buffer, std::uint64_t *size)
{
    if (!path || !buffer)
        return file_no_argument;
    open_file file{gloss_open(path, gloss_read_only)};
    if (file.descriptor < 0)
        return file_not_opened;
    gloss_stat_t status;
    if (gloss_fstat(file.descriptor, &status) != 0 || status.size > largest_file)
        return file_no_size;
    mem_owner<char> content{static_cast<char *>(mem_malloc(status.size + 1))};
    if (!content)
        return file_no_memory;
    *buffer = nullptr;
    int count = gloss_read(file.descriptor, content.get(), status.size);
    if (count < 0 || static_cast<std::uint32_t>(count) < status.size)
        return file_not_read;
    content.get()[status.size] = '\0';
    *buffer = content.release();
    if (size)
        *size = status.size;
    return 0;
}

int file_copy_into(int descriptor, const char *path)
{
    constexpr std::uint32_t piece_size = 32 * 1024;
    open_file file{gloss_open(path, gloss_read_only)};
    if (file.descriptor < 0)
        return file_not_opened;
    mem_owner<char> piece{static_cast<char *>(mem_malloc(piece_size))};
    if (!piece)
        return file_no_memory;
    int count;
    while ((count = gloss_read(file.descriptor, piece.get(), piece_size)) > 0) {
        if (gloss_write(descriptor, piece.get(), static_cast<std::uint32_t>(count)) != count)
            return file_not_written;
    }
    return count == 0 ? 0 : file_not_read;
}
