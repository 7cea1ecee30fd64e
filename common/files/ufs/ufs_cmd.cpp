// ufs_cmd.cpp: the console's file commands.
#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <filesystem>
#include <string>
#include <string_view>

#include "common/base/debug/dbg.h"
#include "common/base/shell/cmd.h"
#include "common/base/text/str.h"
#include "common/files/syscalls/gloss.h"
#include "common/files/ufs/ufs_tables.h"

namespace {

constexpr std::uint32_t any_permission = 0777;
constexpr std::uint32_t settable_mode = UFS_PERMISSIONS | UFS_FIFO | UFS_CHARACTER_DEVICE;
constexpr std::size_t longest_directory_path = 1024;
constexpr std::size_t text_chunk = 255;

const char *describe(int code)
{
    return ufs_strerror(nullptr, code, true);
}

// Puts a message into the command's result. Its last "%s" is the reason of the failure.
template <typename... Arguments>
int refuse(int code, const char *format, Arguments... arguments)
{
    cmd_append_result(format, arguments..., describe(code));
    return CMD_ERROR;
}

// Keeps a file open for its lifetime.
class open_file {
public:
    open_file(int *err, const char *path, int flags, std::uint32_t mode = 0)
        : descriptor_{ufs_open(err, path, flags, mode)}
    {
    }
    ~open_file() { close(nullptr); }
    open_file(const open_file &) = delete;
    open_file &operator=(const open_file &) = delete;

    explicit operator bool() const { return descriptor_ >= 0; }
    int descriptor() const { return descriptor_; }
    int close(int *err)
    {
        int result = descriptor_ >= 0 ? ufs_close(err, descriptor_) : 0;
        descriptor_ = -1;
        return result;
    }

private:
    int descriptor_;
};

// Prints bytes as text; zeros among them are left out.
void print_text(const char *data, std::size_t length)
{
    char text[text_chunk + 1];
    std::memcpy(text, data, length);
    text[length] = '\0';
    for (std::size_t at = 0; at < length; at += std::strlen(text + at) + 1)
        cmd_printf("%s", text + at);
}

int files(int argc, char **)
{
    if (argc != 1)
        return CMD_USAGE_ERROR;
    mutex_guard guard{ufs_lock()};
    for (unsigned i = 0; i < UFS_NODES; ++i) {
        const ufs_node_t &node = ufs_nodes[i];
        if (node.volume)
            cmd_printf("%d %s%s\n", i, node.volume->name ? node.volume->name : "",
                       node.subpath ? node.subpath : "");
    }
    return CMD_OK;
}

std::string mode_text(std::uint32_t mode)
{
    std::string text = mode & UFS_DIRECTORY ? "d" : "-";
    std::uint32_t permission = 0400;  // the owner may read
    for (char letter : std::string_view{"rwxrwxrwx"}) {
        text += mode & permission ? letter : '-';
        permission >>= 1;
    }
    return text;
}

void list_entry(const std::string &path, const char *name, bool in_detail)
{
    ufs_stat_t status{};
    ufs_stat(nullptr, path.c_str(), &status);
    std::string mode = mode_text(status.mode);
    auto size = static_cast<std::uint32_t>(status.size);
    if (!in_detail) {
        cmd_append_result("  %s %10u %s\n", mode.c_str(), size, name);
        return;
    }
    char time[40];
    dbg_snprintf(time, sizeof(time), "no D/T: %lu", status.mtime);
    cmd_append_result("  %s %10u %20s %s\n", mode.c_str(), size, time, name);
}

int list(int argc, char **argv, bool in_detail)
{
    if (argc > 2)
        return CMD_USAGE_ERROR;
    std::string path = argc > 1 ? argv[1] : "/";
    if (path.size() > longest_directory_path) {
        cmd_append_result("Directory name is too long: %s\n", path.c_str());
        return CMD_ERROR;
    }
    int code = 0;
    ufs_node_t *directory = ufs_opendir(&code, path.c_str());
    if (!directory)
        return refuse(code, "Directory cannot be read: %s (%s)\n", path.c_str());
    cmd_append_result("Directory contents: %s\n", path.c_str());
    if (!path.ends_with('/'))
        path += '/';
    while (const char *name = ufs_readdir(nullptr, directory))
        list_entry(path + name, name, in_detail);
    ufs_closedir(nullptr, directory);
    return CMD_OK;
}

int list_names(int argc, char **argv)
{
    return list(argc, argv, false);
}

int list_details(int argc, char **argv)
{
    return list(argc, argv, true);
}

// Returns 0, or the reason of the failure.
int write_whole(const open_file &file, const char *data, std::int64_t length)
{
    while (length > 0) {
        int code = 0;
        std::int64_t written = ufs_write(&code, file.descriptor(), data, length);
        if (written <= 0)
            return code != 0 ? code : EIO;
        data += written;
        length -= written;
    }
    return 0;
}

// Whichever way they are written, such as "/tmp//a".
bool are_same_path(const char *one, const char *other)
{
    using std::filesystem::path;
    return path{one}.lexically_normal() == path{other}.lexically_normal();
}

// A third argument, which the help doesn't name, is how much to read at a time. It also has the
// result of each read shown.
int copy(int argc, char **argv)
{
    char chunk[256];
    std::uint32_t size = sizeof(chunk);
    if (argc < 3 || argc > 4 || (argc > 3 && str_to_u32(argv[3], &size) != 0) || size == 0)
        return CMD_USAGE_ERROR;
    size = std::min<std::uint32_t>(size, sizeof(chunk));
    int code = 0;
    open_file source{&code, argv[1], UFS_READ_ONLY};
    if (!source)
        return refuse(code, "File %s could not be opened for read (%s)\n", argv[1]);
    if (are_same_path(argv[1], argv[2]))  // creating the copy would empty the original
        return refuse(EINVAL, "File %s could not be created (%s)\n", argv[2]);
    open_file target{&code, argv[2], UFS_WRITE_ONLY | UFS_CREATE | UFS_TRUNCATE, any_permission};
    if (!target)
        return refuse(code, "File %s could not be created (%s)\n", argv[2]);
    for (;;) {
        std::int64_t count = ufs_read(&code, source.descriptor(), chunk, size);
        if (argc > 3)
            cmd_append_result("Result of read(%d) is %d.\n", static_cast<int>(size),
                              static_cast<int>(count));
        if (count < 0)
            return refuse(code, "File %s encountered read failure (%s)\n", argv[1]);
        if (count == 0)
            break;
        if (int error = write_whole(target, chunk, count))
            return refuse(error, "File %s encountered write failure (%s)\n", argv[2]);
    }
    if (target.close(&code) != 0)
        return refuse(code, "File %s encountered write failure (%s)\n", argv[2]);
    return CMD_OK;
}

int remove(int argc, char **argv)
{
    int code = 0;
    if (argc != 2)
        return CMD_USAGE_ERROR;
    if (ufs_unlink(&code, argv[1]) != 0)
        return refuse(code, "File %s could not be removed (%s)\n", argv[1]);
    return CMD_OK;
}

int make_directory(int argc, char **argv)
{
    int code = 0;
    if (argc != 2)
        return CMD_USAGE_ERROR;
    if (ufs_mkdir(&code, argv[1]) != 0)
        return refuse(code, "Could not make directory %s (%s)\n", argv[1]);
    return CMD_OK;
}

int remove_directory(int argc, char **argv)
{
    int code = 0;
    if (argc != 2)
        return CMD_USAGE_ERROR;
    if (ufs_rmdir(&code, argv[1]) != 0)
        return refuse(code, "%s could not be removed (%s)\n", argv[1]);
    return CMD_OK;
}

int move(int argc, char **argv)
{
    int code = 0;
    if (argc != 3)
        return CMD_USAGE_ERROR;
    if (ufs_rename(&code, argv[1], argv[2]) != 0)
        return refuse(code, "File %s could not be moved to %s (%s)\n", argv[1], argv[2]);
    return CMD_OK;
}

int touch(int argc, char **argv)
{
    static constexpr char filling[16384] = {};
    std::uint32_t left = 0;
    if (argc < 2 || argc > 3 || (argc > 2 && str_to_u32(argv[2], &left) != 0))
        return CMD_USAGE_ERROR;
    int code = 0;
    open_file file{&code, argv[1], UFS_WRITE_ONLY | UFS_CREATE | UFS_TRUNCATE, any_permission};
    if (!file)
        return refuse(code, "%s could not be created (%s)\n", argv[1]);
    while (left > 0) {
        std::uint32_t count = std::min<std::uint32_t>(left, sizeof(filling));
        if (int error = write_whole(file, filling, count))
            return refuse(error, "Could not write data to file %s (%s)\n", argv[1]);
        left -= count;
    }
    if (file.close(&code) != 0)
        return refuse(code, "Could not close %s after writing (%s)\n", argv[1]);
    return CMD_OK;
}

int show_statistics(int argc, char **argv)
{
    int code = 0;
    ufs_statvfs_t volume;
    if (argc != 2)
        return CMD_USAGE_ERROR;
    if (ufs_statvfs(&code, argv[1], &volume) != 0)
        return refuse(code, "Path %s could not be vfstat'ed (%s)\n", argv[1]);
    cmd_printf("Sector size: %llu, Num Sectors: %llu, Used Sectors: %llu\n", volume.sector_size,
               volume.sectors, volume.used_sectors);
    return CMD_OK;
}

int print_files(int argc, char **argv)
{
    if (argc < 2)
        return CMD_USAGE_ERROR;
    int result = CMD_OK;
    for (int i = 1; i < argc; ++i) {
        int code = 0;
        open_file file{&code, argv[i], UFS_READ_ONLY};
        if (!file)
            return refuse(code, "File %s could not be opened for read (%s)\n", argv[i]);
        char chunk[text_chunk];
        std::int64_t count;
        while ((count = ufs_read(&code, file.descriptor(), chunk, sizeof(chunk))) > 0)
            print_text(chunk, static_cast<std::size_t>(count));
        if (count < 0)
            result = refuse(code, "File %s encountered read failure (%s)\n", argv[i]);
    }
    return result;
}

// Prints `length` bytes from the offset on, or up to the end of the file.
int print_piece(int file, const char *offset_text, const char *length_text)
{
    std::uint32_t offset, length;
    if (str_to_u32(offset_text, &offset) != 0 || str_to_u32(length_text, &length) != 0)
        return CMD_USAGE_ERROR;
    if (gloss_lseek(file, static_cast<std::int32_t>(offset), SEEK_SET) !=
        static_cast<std::int32_t>(offset)) {
        cmd_append_result("\nFailed to seek to position: %lu\n", offset);
        return CMD_ERROR;
    }
    char chunk[text_chunk];
    while (length > 0) {
        int count = gloss_read(file, chunk, std::min<std::uint32_t>(length, sizeof(chunk)));
        if (count < 0) {
            cmd_append_result("\nFailure while reading: %d\n", count);
            return CMD_ERROR;
        }
        if (count == 0)
            break;
        print_text(chunk, static_cast<std::size_t>(count));
        length -= static_cast<std::uint32_t>(count);
    }
    return CMD_OK;
}

// Tests the C library's calls too, so it goes through them and not straight to ufs_open().
int seek_and_print(int argc, char **argv)
{
    if (argc < 4 || argc % 2 != 0)
        return CMD_USAGE_ERROR;
    int file = gloss_open(argv[1], gloss_read_only);
    if (file < 0) {
        cmd_append_result("Failed to open file: %s\n", argv[1]);
        return CMD_ERROR;
    }
    int result = CMD_OK;
    for (int i = 2; i < argc && result == CMD_OK; i += 2)
        result = print_piece(file, argv[i], argv[i + 1]);
    gloss_close(file);
    return result;
}

int change_mode(int argc, char **argv)
{
    if (argc != 3)
        return CMD_USAGE_ERROR;
    auto mode = str_to_number<std::uint32_t>(argv[1], 8);
    if (!mode)
        return CMD_USAGE_ERROR;
    if (*mode & ~settable_mode) {
        cmd_printf("Mode of %3.3o is not valid\n", *mode);
        return CMD_USAGE_ERROR;
    }
    int code = 0;
    if (ufs_chmod(&code, argv[2], *mode) != 0) {
        cmd_printf("Failed to change mode of %s to %3.3o (%s)\n", argv[2], *mode, describe(code));
        return CMD_ERROR;
    }
    return CMD_OK;
}

int adjust_time(int argc, char **argv)
{
    auto seconds = argc == 3 ? str_to_number<int>(argv[2]) : std::nullopt;
    if (!seconds)
        return CMD_USAGE_ERROR;
    int code = 0;
    ufs_stat_t status;
    if (ufs_stat(&code, argv[1], &status) != 0)
        return refuse(code, "File %s could not be stat'ed (%s)\n", argv[1]);
    status.atime += static_cast<std::uint32_t>(*seconds);
    status.mtime += static_cast<std::uint32_t>(*seconds);
    if (ufs_utime(&code, argv[1], &status) != 0)
        return refuse(code, "File %s could not be ufs_utime'ed (%s)\n", argv[1]);
    return CMD_OK;
}

constexpr char list_usage[] = "[<dirpath>]";
constexpr char list_help[] = "List a specified directory (or the root directory)";

constexpr cmd_definition commands[] = {
    {"ufs", "UFS commands", nullptr, nullptr, nullptr},
    {"ufs files", "Show the list of UFS files", "",
     "Currently this shows the list of open files. In the future functionality may be expanded.",
     files},
    {"ls", list_help, list_usage,
     "List all of the contents of the specified directory or the root of the filesystem if no "
     "<dirpath> is provided.",
     list_names, cmd_harmless},
    {"ll", list_help, list_usage,
     "List all of the contents of the specified directory or the root of the filesystem if no "
     "<dirpath> is provided. This commands produces output in 'list' form which includes columns "
     "of specific information.",
     list_details, cmd_harmless},
    {"cp", "Copy one file to another", "<srcpath> <dstpath>", nullptr, copy},
    {"rm", "Remove (unlink) file from the filesystem", "<path>",
     "Note that <path> cannot be a directory", remove},
    {"mkdir", "Create a new directory", "<dirpath>", nullptr, make_directory},
    {"rmdir", "Remove a directory from the filesystem", "<dirpath>",
     "Note that <dirpath> must, most likely, be empty", remove_directory},
    {"touch", "Create a new file", "<filepath> [<filesize>]",
     "By default <filepath> is created as a zero length file. If <filesize> is specified then the "
     "file will be initialized to that size (the contents are \"random\").",
     touch},
    {"mv", "Move (rename) a file", "<oldfile> <newfile>",
     "Note that <oldfile> and <newfile> must be on the same filesystem (i.e. same root directory). "
     "If this is not the case then you should copy and remove (cp and rm) instead. Also, this "
     "command works on files and neither argument should be a directory.",
     move},
    {"statvfs", "Get the volume statistics for a pathname", "[<path>]",
     "Returns the sector size and usage information for a specified volume. Any file, or "
     "directory, on the desired volume may be specified.",
     show_statistics, cmd_harmless},
    {"cat", "Display the contents of the files as output", "<file1> [<file2>] [<file3>] ...",
     "Dumps the contents of the files as output. Note that there may be issues with the results "
     "due to the range of acceptable characters that may be sent through the command interpreter. "
     "You may want to investigate the use of the base64 encoding commands if you are working with "
     "binary data files.",
     print_files},
    {"ufs seekcat", "Seek to file positions and cat portions from those offsets",
     "<filename> <offset> <len> [<offset> <len>] ...",
     "The intended purpose is to test seeking through compressed files but there may be other "
     "uses. Since this is generating cmd output it is most likely best to work on text files only.",
     seek_and_print},
    {"ufs chmod", "Change the mode bits for a file (or directory)", "<mode> <path>", nullptr,
     change_mode},
    {"ufs adjtime", "Adjust time of a file by an indicated number of seconds",
     "<filename> <offset_seconds>", "The intended purpose is to test the ufs_utime API function.",
     adjust_time},
};

}  // namespace

void ufs_cmd_register()
{
    cmd_register_all(commands);
}
