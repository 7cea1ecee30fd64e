// untgz_fuzz.cpp: archives of every kind of damage. Whatever they hold, nothing is written outside
// the target directory.
#include <cstdlib>
#include <cstring>
#include <span>

#include "common/base/memory/memory.h"
#include "common/base/shell/cmd.h"
#include "common/files/archives/gz_file.h"
#include "common/files/archives/untgz.h"
#include "common/files/syscalls/gloss.h"

namespace {

constexpr char target[] = "/target";
constexpr int archive = 0, output = 1;  // descriptors

std::span<const std::uint8_t> unread;  // of the archive

// Ends the run if a path isn't in the target directory, or leads out of it with "..".
void check(const char *path)
{
    std::string_view below = path;
    if (!below.starts_with(target) || below.ends_with("/..") || below.ends_with("\\..") ||
        below.find("/../") != below.npos || below.find("\\..\\") != below.npos ||
        below.find("/..\\") != below.npos || below.find("\\../") != below.npos)
        std::abort();
}

}  // namespace

// Output is dropped, and zlib's memory comes from the host.
int cmd_printf(const char *, ...)
{
    return 0;
}

void *mem_calloc_limited(mlimiter_t *, std::uint32_t count, std::uint32_t size, int, const char *,
                         int)
{
    return std::calloc(count, size);
}

void mem_free(void *pointer)
{
    std::free(pointer);
}

int gloss_open(const char *path, int flags)
{
    if (flags == gloss_read_only)
        return archive;
    check(path);
    return output;
}

int gloss_close(int)
{
    return 0;
}

int gloss_read(int, void *buffer, std::uint32_t length)
{
    auto piece = unread.first(std::min<std::size_t>(length, unread.size()));
    std::memcpy(buffer, piece.data(), piece.size());
    unread = unread.subspan(piece.size());
    return static_cast<int>(piece.size());
}

int gloss_write(int, const void *, std::uint32_t length)
{
    return static_cast<int>(length);
}

int gloss_unlink(const char *path)
{
    check(path);
    return 0;
}

int gloss_mkdir(const char *path, std::uint32_t)
{
    check(path);
    return 0;
}

int gloss_chmod(const char *path, std::uint32_t)
{
    check(path);
    return 0;
}

int gloss_utime(const char *path, std::uint32_t, std::uint32_t)
{
    check(path);
    return 0;
}

int gloss_errno()
{
    return 0;
}

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t *data, std::size_t size)
{
    for (untgz_mode mode : {untgz_mode::extract, untgz_mode::list}) {
        unread = {data, size};
        gz_file file{"/archive.tgz"};
        untgz(file, mode, target);
    }
    return 0;
}
