#include "common/files/archives/z_decompress_archive.h"

#include <algorithm>
#include <string>

#include "common/base/debug/logger.h"
#include "common/base/shell/cmd.h"
#include "common/files/archives/gz_file.h"
#include "common/files/archives/untgz.h"

namespace {

constexpr logger_log_id_t log_id = logger_id(LOG_SYSTEM, 20);

int refuse(const char *caller, const char *format, const std::string &path)
{
    LOG_LINE(log_id, LOG_ERR, format, caller, path.c_str());
    return 0;
}

int walk(const char *caller, const std::string &path, untgz_mode mode, const std::string &target)
{
    gz_file archive{path.c_str()};
    if (!archive.is_open())
        return refuse(caller, "Z_APP: %s: Couldn't gzopen %s\n", path);
    untgz(archive, mode, target);
    return 1;
}

// A name that holds its ending twice is refused.
bool names_tar_archive(const std::string &path)
{
    constexpr std::string_view endings[] = {".tar", ".tar.gz", ".taz", ".tgz"};
    return std::ranges::any_of(endings, [&](std::string_view ending) {
        std::size_t place = path.find(ending);
        return place != std::string::npos && place + ending.size() == path.size();
    });
}

int list(int argc, char **argv)
{
    if (argc != 2)
        return CMD_USAGE_ERROR;
    z_list_archive(argv[1]);
    return CMD_OK;
}

int decompress(int argc, char **argv)
{
    if (argc != 2 && argc != 3)
        return CMD_USAGE_ERROR;
    z_decompress_archive(argv[1], argc == 3 ? argv[2] : nullptr);
    return CMD_OK;
}

constexpr cmd_definition commands[] = {
    {"zarch", "Look into archives, and unpack them", nullptr, nullptr, nullptr},
    {"zarch list", "List the contents of an archive.", "<fullpath>", nullptr, list},
    {"zarch decomp", "Decompress an archive.", "<fullpath> [<target_path>]",
     "Where <fullpath> is the fully qualifed path to the archive.\n"
     "<target_path> if provided specifies the decompress target directory.  If unspecified the "
     "directory containingthe archive will be used.",
     decompress},
};

}  // namespace

int z_list_archive(const char *archive)
{
    return walk(__func__, archive, untgz_mode::list, "");
}

int z_decompress_archive(const char *archive, const char *target)
{
    std::string path = archive;
    if (!path.starts_with('/'))
        return refuse(__func__, "Z_APP: %s: Invalid archive path; not fully qualified %s\n", path);
    std::string directory = target ? target : path.substr(0, path.rfind('/') + 1);
    if (!directory.starts_with('/'))
        return refuse(__func__, "Z_APP: %s: Invalid target path; not fully qualified %s\n",
                      directory);
    if (!names_tar_archive(path))
        return refuse(__func__, "Z_APP: %s: file missing tar suffix: %s\n", path);
    return walk(__func__, path, untgz_mode::extract, directory);
}

void zarch_cmd_register()
{
    cmd_register_all(commands);
}
