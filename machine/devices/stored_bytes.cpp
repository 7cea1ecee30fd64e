/*
 * Keeps a chip's bytes in mapped memory, over a file or, without a name, over anonymous pages. The
 * constructor makes a missing file, checks the size and maps it; after that get() gives a view of
 * the mapping and change() writes into it. With an observer, change() puts the mapping itself
 * through each state that a power failure could leave, so the observer finds those bytes in get().
 */
#include "machine/devices/stored_bytes.h"

#include <algorithm>
#include <array>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <fcntl.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include "machine/core/core.h"

namespace machine {
namespace {

// The chips hold the printer's private key and its password's hash.
constexpr mode_t owner_only = S_IRUSR | S_IWUSR;

// A disk that fills up takes a part first, and says only then that it is full.
bool write_whole(int file, std::span<const std::byte> data)
{
    // One call may take fewer bytes than it was offered, so the loop goes on with the rest.
    while (!data.empty()) {
        ssize_t length = write(file, data.data(), data.size());
        if (length < 0)
            return false;
        data = data.subspan(static_cast<std::size_t>(length));
    }
    return true;
}

bool write_erased(int file, std::size_t size)
{
    // In pieces: to fill fresh memory takes longer than to write the file.
    std::array<std::byte, 64 * 1024> erased;
    erased.fill(erased_byte);
    while (size > 0) {
        std::size_t piece = std::min(size, erased.size());
        if (!write_whole(file, std::span{erased}.first(piece)))
            return false;
        size -= piece;
    }
    return true;
}

// The file appears whole or not at all, since the program may be killed meanwhile.
void make_erased(const std::string &file, std::size_t size)
{
    std::string unfinished = file + ".new";
    std::remove(unfinished.c_str());  // or it might be another user's link to a file elsewhere
    // O_EXCL makes the call fail if the name exists again by now, so nothing but a new file is
    // written.
    int descriptor = open(unfinished.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, owner_only);
    bool written = descriptor >= 0 && write_erased(descriptor, size);
    // Some write errors are reported only on closing, so a failure here counts as one too.
    if (descriptor >= 0 && close(descriptor) != 0)
        written = false;
    if (written && std::rename(unfinished.c_str(), file.c_str()) == 0)
        return;
    // Before the removal, which could change errno.
    std::perror(file.c_str());
    std::remove(unfinished.c_str());
    std::exit(no_memory_status);
}

std::span<std::byte> map(std::size_t size, int flags, int file)
{
    void *place = mmap(nullptr, size, PROT_READ | PROT_WRITE, flags, file, 0);
    if (place == MAP_FAILED) {
        std::perror("A memory chip can't be mapped");
        std::exit(no_memory_status);
    }
    return {static_cast<std::byte *>(place), size};
}

void copy(std::span<const std::byte> from, std::span<std::byte> to)
{
    std::memcpy(to.data(), from.data(), from.size());
}

}  // namespace

stored_bytes::stored_bytes(std::size_t size, const std::string &file, keep what)
{
    if (file.empty()) {
        bytes_ = map(size, MAP_PRIVATE | MAP_ANONYMOUS, -1);
        std::memset(bytes_.data(), std::to_integer<int>(erased_byte), size);
        return;
    }
    if (access(file.c_str(), F_OK) != 0)
        make_erased(file, size);
    int descriptor = open(file.c_str(), O_RDWR | O_CLOEXEC);
    struct stat about;
    if (descriptor < 0 || fstat(descriptor, &about) != 0) {
        std::perror(file.c_str());
        std::exit(no_memory_status);
    }
    // Touching mapped pages beyond the end of a shorter file would kill the program with a signal.
    if (static_cast<std::size_t>(about.st_size) != size) {
        std::fprintf(stderr, "%s has %lld bytes, but the chip has %zu\n", file.c_str(),
                     static_cast<long long>(about.st_size), size);
        std::exit(no_memory_status);
    }
    if (what == keep::changes && (about.st_mode & ~S_IFMT) != owner_only)
        fchmod(descriptor, owner_only);
    // A shared mapping passes writes on to the file; a private one copies a page when it is first
    // written and leaves the file alone.
    bytes_ = map(size, what == keep::changes ? MAP_SHARED : MAP_PRIVATE, descriptor);
    // The mapping stays valid without the descriptor.
    close(descriptor);
}

stored_bytes::~stored_bytes()
{
    munmap(bytes_.data(), bytes_.size());
}

void stored_bytes::change(std::size_t offset, std::span<const std::byte> value)
{
    std::span<std::byte> place = bytes_.subspan(offset, value.size());
    if (!observer_) {
        copy(value, place);
        return;
    }
    // Needed to put the first half back for the state in which only the second is done.
    std::vector<std::byte> old{place.begin(), place.end()};
    // Of 5 bytes the first half has 2 and the second 3. Of a single byte the first half is empty,
    // so first_half then looks like before.
    std::size_t half = value.size() / 2;
    observer_(change_state::before);
    copy(value.first(half), place);
    observer_(change_state::first_half);
    copy(std::span{old}.first(half), place);
    copy(value.subspan(half), place.subspan(half));
    observer_(change_state::second_half);
    copy(value, place);
    observer_(change_state::after);
}

}  // namespace machine
