#include "interpreter/languages/pjl/pjl_files.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "interpreter/languages/pjl/pjl.h"
#include "interpreter/languages/pjl/pjl_codes.h"
#include "interpreter/languages/pjl/pjl_parser.h"
#include "interpreter/languages/pjl/pjl_status.h"
#include "interpreter/languages/pjl/pjl_trace.h"
#include "interpreter/runtime/files/fsi.h"
#include "interpreter/runtime/nodes/job.h"
#include "interpreter/runtime/nodes/node.h"
#include "interpreter/runtime/nodes/node_io.h"
#include "interpreter/runtime/options/option_manager.h"

namespace {

constexpr int longest_file_name = 255;
constexpr int longest_path = 272;

struct PJLvolume {
    int partition;
    char name[4];  // "0:", also the partition's alias
};

struct PJLpath {
    int volume;
    char file[longest_file_name + 1];  // without the volume
    char full[longest_path + 1];
};

struct {
    PJLvolume volumes[FSI_MAXPARTS];
    int volume_count;

    // The download that the last FSDOWNLOAD announced.
    char path[longest_path + 1];
    int size;  // -1: none
} files;

struct error_code {
    int error, code;
};
constexpr error_code error_codes[] = {
    {FSI_NOTFOUND, PJLFS_NOT_FOUND},
    {FSI_BADHANDLE, PJLFS_STALE_HANDLE},
    {FSI_NOMEMORY, PJLFS_NO_MEMORY},
    {FSI_NOCONTEXT, PJLFS_GENERAL},
    {FSI_EXISTS, PJLFS_EXISTS},
    {FSI_CROSSDEVICE, PJLFS_BAD_PARAMETER},
    {FSI_NODEVICE, PJLFS_BAD_DISK},
    {FSI_NOHANDLE, PJLFS_NO_HANDLE},
    {FSI_DISKFULL, PJLFS_DISK_FULL},
    {FSI_BADCONTEXT, PJLFS_BAD_PARAMETER},

    // The file system's other error numbers. They have no names, since only the device types of a
    // host could give them.
    {-3, PJLFS_HARDWARE},
    {-13, PJLFS_BAD_PARAMETER},
    {-20, PJLFS_BAD_PARAMETER},
    {-21, PJLFS_BAD_PARAMETER},
    {-22, PJLFS_BAD_PARAMETER},
    {-30, PJLFS_READ_ONLY},
    {-36, PJLFS_BAD_NAME},
    {-116, PJLFS_GENERAL},
    {-201, PJLFS_GENERAL},
    {-204, PJLFS_BAD_NAME},
};

// Makes a PJLcode the device status, and returns it.
int report(int code)
{
    PJLsetDeviceStatus(code);
    return code;
}

// Reports an FSIerror.
int PJLfsErrorCode(int error)
{
    auto known = std::ranges::find(error_codes, error, &error_code::error);
    return report(known == std::end(error_codes) ? int{PJLFS_INTERNAL} : known->code);
}

// The index of the volume, or -1.
int GetVolNum(std::string_view volume)
{
    for (int i = 0; i < files.volume_count; ++i)
        if (volume == files.volumes[i].name) {
            PJLtrace("GetVolNum: volume '%s' is volNum %d\n", files.volumes[i].name, i);
            return i;
        }
    PJLtrace("GetVolNum: ERROR: volume '%.*s' unknown\n", static_cast<int>(volume.size()),
             volume.data());
    return -1;
}

// PJL writes backslashes between names where the file system has slashes.
char swap_slashes(char c)
{
    if (c == '\\')
        return '/';
    return c == '/' ? '\\' : c;
}

bool is_in_name(char c)
{
    unsigned char code = c;
    return code > '!' && code < 0x80;
}

// Splits a string token into volume and file. False when it isn't a path. The volume is -1 when it
// is unknown.
bool PJLfsParsePath(const PJLtoken &token, PJLpath &path)
{
    constexpr std::size_t longest_volume = 4;  // with its colon
    std::string_view text = token.view().substr(1, token.length - 2);
    std::size_t colon = text.substr(0, longest_volume).find(':');
    if (colon == text.npos || !is_in_name(text[0]))
        return false;
    path.volume = GetVolNum(text.substr(0, colon + 1));
    int length = 0;
    for (char c : text.substr(colon + 1)) {
        if (!is_in_name(c) || length == longest_file_name)
            break;
        path.file[length++] = swap_slashes(c);
    }
    path.file[length] = '\0';
    return true;
}

// Completes the path of a file. Returns 0 or the code of what is wrong with it.
int complete_path(PJLpath &path)
{
    if (path.volume < 0)
        return PJLFS_UNKNOWN_VOLUME;
    const char *separator = path.file[0] == '/' ? "" : "/";
    int length = std::snprintf(path.full, sizeof path.full, "%s%s%s",
                               files.volumes[path.volume].name, separator, path.file);
    return path.file[0] && length <= longest_path ? int{PJL_OK} : int{PJLFS_BAD_NAME};
}

bool is_disk_locked()
{
    return OMGetDefaultBool(OMDISKLOCK, OMSYSTEM);
}

// Reads the path that FSDELETE, FSMKDIR and FSINIT name with their one option. False when the
// command has no effect; `when_locked` is the code to report for a locked disk.
bool path_of(STnode *node, std::span<PJLtoken> parameters, std::string_view option, int when_locked,
             PJLpath &path)
{
    if (is_disk_locked()) {
        report(when_locked);
        return false;
    }
    if (!parameters[0].is(option)) {
        report(PJL_OPTION_MISSING);
        return false;
    }
    if (parameters[1].type != PJLTKN_STRING) {
        PJLerrorMsg(node, PJL_OPTION_MISSING);
        return false;
    }
    return PJLfsParsePath(parameters[1], path);
}

// Calls change(path, argument) for FSDELETE and FSMKDIR.
int change_file(STnode *node, std::span<PJLtoken> parameters, int (*change)(const char *path, int),
                int argument)
{
    PJLpath path;
    if (!path_of(node, parameters, "NAME", PJLFS_WRITE_PROTECTED, path))
        return 0;
    if (int error = complete_path(path))
        report(error);
    else if (int result = change(path.full, argument); result < 0)
        PJLfsErrorCode(result);
    return 0;
}

// The options of FSDOWNLOAD, in any order.
struct download {
    bool has_format = false, is_binary = false, has_path = false;
    int first_error = 0;

    void take(STnode *node, std::span<PJLtoken> parameters);
    int take_option(const PJLtoken &name, const PJLtoken &value);
    bool is_complete() const { return has_format && is_binary && has_path && files.size > 0; }
};

int download::take_option(const PJLtoken &name, const PJLtoken &value)
{
    if (name.is("SIZE")) {
        if (value.type != PJLTKN_NUMBER)
            return PJL_OK;
        long size = std::strtol(value.text, nullptr, 10);
        if (size <= 0 || size > INT32_MAX)
            return PJL_OUT_OF_RANGE;
        files.size = static_cast<int>(size);
        return PJL_OK;
    }
    if (!name.is("NAME"))
        return PJL_UNKNOWN_OPTION;
    if (value.type != PJLTKN_STRING)
        return PJL_WRONG_TYPE;
    PJLpath path;
    if (!PJLfsParsePath(value, path))
        return PJL_OK;
    if (int error = complete_path(path))
        return report(error);
    std::strcpy(files.path, path.full);
    has_path = true;
    return PJL_OK;
}

void download::take(STnode *node, std::span<PJLtoken> parameters)
{
    for (std::size_t i = 0; i < parameters.size(); ++i) {
        const PJLtoken &name = parameters[i];
        if (name.is("FORMAT")) {
            has_format = true;
            continue;
        }
        if (name.is("BINARY")) {
            is_binary = true;
            continue;
        }
        bool has_value = i + 1 < parameters.size();
        int error = has_value ? take_option(name, parameters[i + 1]) : int{PJL_NO_VALUE};
        // What follows an unknown option is taken for the next option.
        if (error != PJL_UNKNOWN_OPTION)
            ++i;
        // report() has made errors with files the device status already.
        if (error && !PJLisFileError(error))
            PJLerrorMsg(node, error);
        if (error && !first_error)
            first_error = error;
    }
}

void trace_early_end(int event, int remaining)
{
    if (event == NODE_INPUT_EOJ)
        PJLtrace("PJLFSDownload: premature EOJ\n");
    else if (event == NODE_INPUT_TIMEOUT)
        PJLtrace("PJLFSDownload: read TIMEOUT\n");
    else
        PJLtrace("PJLFSDownload: Unknown event %d\n", event);
    PJLtrace("PJLFSDownload: QUITING DOWNLOAD with downloadRemaining %d\n", remaining);
}

// Writes the data of a download. The first failure ends the storing, not the reading.
class stored_file {
public:
    explicit stored_file(bool wanted)
    {
        if (!wanted)
            return;
        handle = FSIopen(files.path, FSI_FILEMODE, FSI_DOWNLOAD);
        if (handle < 0) {
            PJLtrace("PJLFSDownload: FSIopen(%s) error %d\n", files.path, handle);
            PJLfsErrorCode(handle);
        }
        complete = handle >= 0;
    }

    // Deletes a file that was stored only in part.
    ~stored_file()
    {
        bool was_opened = handle >= 0;
        int close_error = was_opened ? FSIclose(handle) : 0;
        if (close_error) {
            PJLtrace("PJLFSDownload: error %d from FSIclose of \"%s\"\n", close_error, files.path);
            complete = false;
        }
        if (complete) {
            PJLtrace("PJLFSDownload: DOWNLOAD OKAY: \"%s\", %d bytes\n", files.path, files.size);
            return;
        }
        PJLtrace("PJLFSDownload: DISCARDING DOWNLOAD: %d bytes\n", files.size);
        int delete_error = was_opened ? FSIdelete(files.path, 0) : 0;
        if (delete_error)
            PJLtrace("PJLFSDownload: FSIdelete(%s) error %d\n", files.path, delete_error);
    }

    stored_file(const stored_file &) = delete;

    void write(const std::uint8_t *data, int count)
    {
        if (!complete)
            return;
        int written = FSIwrite(handle, data, count);
        if (written == count)
            return;
        PJLtrace("PJLFSDownload: consuming %d because write returned %d\n", count, written);
        if (written < 0)
            PJLfsErrorCode(written);
        else
            report(PJLFS_DISK_FULL);
        complete = false;
    }

    void fail() { complete = false; }

private:
    int handle = -1;
    bool complete = false;
};

}  // namespace

int PJLFSProlog()
{
    files = {};
    FSIpartitions partitions;
    if (int error = FSIpartitiontab(&partitions)) {
        PJLtrace("PJLFSProlog: FSIpartitiontab() error %d\n", error);
        return 1;
    }
    for (int i = 0; i < partitions.count; ++i) {
        PJLvolume &volume = files.volumes[files.volume_count];
        volume = {i, {static_cast<char>('0' + i), ':', '\0'}};
        if (partitions.parts[i].partblocks && !FSIalias(volume.name, i))
            ++files.volume_count;
    }
    return 0;
}

int PJLFSEpilog(int)
{
    while (files.volume_count) {
        const char *name = files.volumes[--files.volume_count].name;
        if (int error = FSIunalias(name))
            PJLtrace("PJLFSEpilog: FSIunalias(%s) error %d\n", name, error);
    }
    return 0;
}

int PJLfsdeleteCMD(STnode *node, int, std::span<PJLtoken> parameters)
{
    return change_file(node, parameters, FSIdelete, 0);
}

int PJLfsmkdirCMD(STnode *node, int, std::span<PJLtoken> parameters)
{
    return change_file(node, parameters, FSImkdir, FSI_DIRECTORYMODE);
}

int PJLfsinitCMD(STnode *node, int, std::span<PJLtoken> parameters)
{
    PJLpath path;
    if (!path_of(node, parameters, "VOLUME", PJLFS_READ_ONLY, path))
        return 0;
    if (path.volume < 0) {
        report(PJLFS_UNKNOWN_VOLUME);
        return 0;
    }
    PJLtrace("I plan on formatting the file system\n");
    if (int error = FSIformat(files.volumes[path.volume].partition, 0))
        PJLfsErrorCode(error);
    return 0;
}

int PJLfsdownloadCMD(STnode *node, int personality, std::span<PJLtoken> parameters)
{
    files.size = -1;
    download options;
    if (personality != EMULATION_NONE) {
        options.first_error = PJL_UNKNOWN_OPTION;
        PJLerrorMsg(node, PJL_UNKNOWN_OPTION);
    }
    if (is_disk_locked())
        options.first_error = report(PJLFS_WRITE_PROTECTED);
    options.take(node, parameters);
    if (options.has_format && !options.is_binary)
        PJLerrorMsg(node, PJL_NO_VALUE);
    if (options.is_complete() && !is_disk_locked())
        return PJL_OK;
    report(PJL_OPTION_MISSING);
    return options.first_error ? options.first_error : int{PJL_OPTION_MISSING};
}

void PJLFSDownload(STnode *node, bool storing)
{
    PJLtrace("PJLFSDownload: %s download file \"%s\", size %d\n",
             storing ? "STORING" : "DISCARDING", files.path, files.size);
    stored_file file(storing);
    int remaining = files.size;
    while (remaining > 0) {
        const std::uint8_t *data;
        int count = inputBlocking(node, &data, jobGetInputTimeout(nodeGetJob(node)));
        if (count <= 0) {
            trace_early_end(count, remaining);
            report(PJLFS_DATA_MISSING);
            file.fail();
            break;
        }
        count = std::min(count, remaining);
        file.write(data, count);
        inputConsume(node, count);
        remaining -= count;
    }
    PJLtrace("PJLFSDownload: DONE: wrote %d out of %d bytes of data, %d remaining\n",
             files.size - remaining, files.size, remaining);
    inputConsume(node, NODE_CONSUME_RESET);
}
