#include "common/files/archives/untgz.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <ctime>
#include <utility>
#include <vector>

#include "common/base/shell/cmd.h"
#include "common/files/archives/gz_file.h"
#include "common/files/archives/tar_header.h"
#include "common/files/syscalls/gloss.h"

namespace {

constexpr char program[] = "untgz";
constexpr std::size_t longest_path = 511;
constexpr std::size_t most_entries = 10000;  // a small archive can hold very many empty ones
constexpr std::uint32_t directory_mode = 0755;
constexpr int no_file = -1;

std::string time_text(std::uint32_t seconds)
{
    std::time_t time = seconds;
    std::tm parts;
    gmtime_r(&time, &parts);
    char text[64];
    std::strftime(text, sizeof(text), "%Y/%m/%d %H:%M:%S", &parts);
    return text;
}

// Whether a path in the archive leads out of the directory that it is unpacked to.
bool leaves_target(std::string_view path)
{
    while (!path.empty()) {
        std::size_t end = std::min(path.find_first_of("/\\"), path.size());
        if (path.substr(0, end) == "..")
            return true;
        path.remove_prefix(std::min(end + 1, path.size()));
    }
    return false;
}

// Creates a directory, and those above it that are missing.
bool make_directory(std::string path)
{
    if (path.ends_with('/'))
        path.pop_back();
    if (gloss_mkdir(path.c_str(), directory_mode) == 0)
        return true;
    for (std::size_t end = 0; end != std::string::npos;) {
        end = path.find_first_of("/\\", end + 1);
        std::string part = path.substr(0, end);
        if (gloss_mkdir(part.c_str(), directory_mode) != 0 && gloss_errno() == ENOENT) {
            cmd_printf("%s: Couldn't create directory %s\n", program, part.c_str());
            return false;
        }
    }
    return true;
}

int create_file(const std::string &path)
{
    constexpr int flags = gloss_write_only | gloss_create | gloss_truncate;
    int file = gloss_open(path.c_str(), flags);
    std::size_t slash = path.rfind('/');
    if (file < 0 && slash != std::string::npos && make_directory(path.substr(0, slash)))
        file = gloss_open(path.c_str(), flags);
    return file;
}

class tar_walk {
public:
    tar_walk(gz_file &archive, untgz_mode mode, const std::string &target)
        : archive_{archive}, mode_{mode}, target_{target}
    {
    }

    // Goes on to the next entry. Returns false at the end, or after a fault.
    bool next();
    const char *fault() const { return fault_; }
    void set_attributes() const;

private:
    struct attributes {
        std::string path;
        std::uint32_t mode;
        std::uint32_t modified;
    };

    // Each returns false to end the walk.
    bool take_long_name(const tar_header &header);
    bool take_directory(const attributes &entry);
    bool take_file(const tar_header &header, const attributes &entry);
    bool take_data(std::uint64_t size, int file, const attributes &entry);
    bool skip_data(const tar_header &header);
    bool remember(const attributes &entry);
    bool read_block(void *block);
    bool end(const char *fault);

    std::string place(const std::string &name) const;

    gz_file &archive_;
    untgz_mode mode_;
    const std::string &target_;
    std::string long_name_;  // for the next entry
    std::vector<attributes> unpacked_;
    const char *fault_ = nullptr;
};

// Writing into a directory changes its time, so the attributes are set last, and the inner ones
// first.
void tar_walk::set_attributes() const
{
    for (auto entry = unpacked_.rbegin(); entry != unpacked_.rend(); ++entry) {
        gloss_utime(entry->path.c_str(), entry->modified, entry->modified);
        gloss_chmod(entry->path.c_str(), entry->mode);
    }
}

bool tar_walk::next()
{
    tar_header header;
    int count = archive_.read(&header, sizeof(header));
    if (count == 0)
        return false;
    if (count < 0)
        return end(archive_.error());
    if (count != sizeof(header))
        return end("broken archive");
    if (header.name[0] == '\0')
        return false;
    if (header.type == tar_long_name || header.type == tar_long_link)
        return take_long_name(header);

    auto mode = tar_number(header.mode);
    auto modified = tar_number(header.modified);
    if (!mode || !modified)
        return end("broken archive");
    std::string name{header.name, strnlen(header.name, sizeof(header.name))};
    if (!long_name_.empty()) {
        // The header has the beginning of the name, as far as it fits.
        constexpr std::size_t compared = sizeof(header.name) - 1;
        if (name.substr(0, compared) != long_name_.substr(0, compared))
            return end("bad long name");
        name = std::exchange(long_name_, {});
    }
    attributes entry{name, static_cast<std::uint32_t>(*mode),
                     static_cast<std::uint32_t>(*modified)};

    if (header.type == tar_directory)
        return take_directory(entry);
    if (header.type == tar_file || header.type == tar_old_file)
        return take_file(header, entry);
    if (header.type == tar_extended || header.type == tar_extended_global)
        return skip_data(header);
    if (mode_ == untgz_mode::list)
        cmd_printf(" %s     <---> %s\n", time_text(entry.modified).c_str(), entry.path.c_str());
    return true;
}

// A name that is too long for a header comes in a block before it. The targets of links come the
// same way, but links aren't unpacked.
bool tar_walk::take_long_name(const tar_header &header)
{
    auto size = tar_number(header.size);
    char name[tar_block_size];
    if (!size || *size >= sizeof(name))
        return end("broken archive");
    if (!read_block(name))
        return false;
    if (name[sizeof(name) - 1] != '\0' || std::strlen(name) > *size)
        return end("broken archive");
    if (header.type == tar_long_name)
        long_name_ = name;
    return true;
}

bool tar_walk::take_directory(const attributes &entry)
{
    if (mode_ == untgz_mode::list) {
        cmd_printf(" %s     <dir> %s\n", time_text(entry.modified).c_str(), entry.path.c_str());
        return true;
    }
    std::string path = place(entry.path);
    if (path.empty() || !make_directory(path))
        return true;
    return remember({path, entry.mode, entry.modified});
}

bool tar_walk::take_file(const tar_header &header, const attributes &entry)
{
    auto size = tar_number(header.size);
    if (!size)
        return end("broken archive");
    if (mode_ == untgz_mode::list) {
        cmd_printf(" %s %9lld %s\n", time_text(entry.modified).c_str(), *size, entry.path.c_str());
        return take_data(*size, no_file, entry);
    }
    std::string path = place(entry.path);
    if (path.empty())
        return take_data(*size, no_file, entry);
    int file = create_file(path);  // negative after a failure
    if (file >= 0)
        cmd_printf("Extracting %s\n", path.c_str());
    else
        cmd_printf("%s: Couldn't create %s", program, path.c_str());
    return take_data(*size, file, {path, entry.mode, entry.modified});
}

// Writes the data that follows a header to the file, or without one drops it.
bool tar_walk::take_data(std::uint64_t size, int file, const attributes &entry)
{
    char block[tar_block_size];
    for (std::uint64_t left = size; left > 0;) {
        if (!read_block(block)) {
            if (file >= 0)
                gloss_close(file);
            return false;
        }
        auto count = static_cast<int>(std::min<std::uint64_t>(left, sizeof(block)));
        left -= static_cast<unsigned>(count);
        if (file < 0)
            continue;
        int written = gloss_write(file, block, static_cast<std::uint32_t>(count));
        if (written != count) {
            cmd_printf("%s: Error writing %d bytes to %s -- wrote %d skipping\n", program, count,
                       entry.path.c_str(), written);
            gloss_close(file);
            gloss_unlink(entry.path.c_str());
            file = no_file;
        }
    }
    if (file < 0)
        return true;
    gloss_close(file);
    return remember(entry);
}

bool tar_walk::skip_data(const tar_header &header)
{
    auto size = tar_number(header.size);
    return size ? take_data(*size, no_file, {}) : end("broken archive");
}

bool tar_walk::remember(const attributes &entry)
{
    if (unpacked_.size() == most_entries)
        return end("Out of memory");
    unpacked_.push_back(entry);
    return true;
}

bool tar_walk::read_block(void *block)
{
    int count = archive_.read(block, tar_block_size);
    if (count < 0)
        return end(archive_.error());
    return count == tar_block_size || end("broken archive");
}

bool tar_walk::end(const char *fault)
{
    fault_ = fault;
    return false;
}

// The path that an entry is unpacked to; empty when it has no valid one.
std::string tar_walk::place(const std::string &name) const
{
    std::string path = target_ + '/' + name;
    if (path.ends_with('/'))  // so are directories named
        path.pop_back();
    if (leaves_target(name)) {
        cmd_printf("%s: Couldn't create %s\n", program, path.c_str());
        return {};
    }
    return path.size() <= longest_path ? path : std::string{};
}

}  // namespace

void untgz(gz_file &archive, untgz_mode mode, const std::string &target)
{
    if (mode == untgz_mode::list)
        cmd_printf("    date      time     size                       file\n"
                   " ---------- -------- --------- -------------------------------------\n");
    tar_walk walk{archive, mode, target};
    while (walk.next())
        ;
    if (walk.fault())
        cmd_printf("%s: %s\n", program, walk.fault());
    walk.set_attributes();
}
