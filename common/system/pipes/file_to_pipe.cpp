/*
 * Plays a file into the connection manager through a pipe served by the read, write and control
 * functions below. file_to_pipe opens the file and fills a record, which those functions get back
 * as their context. When the pipe is finished, control closes the file, calls the caller's
 * callback and frees the record.
 */
#include "common/system/pipes/file_to_pipe.h"

#include <cstdio>

#include "common/base/debug/assert.h"
#include "common/base/memory/memory.h"
#include "common/base/shell/cmd.h"
#include "common/files/syscalls/gloss.h"
#include "common/system/pipes/connect_mgr.h"

namespace {

constexpr std::size_t path_size = 512;

struct file_and_pipe {
    std::FILE *file = nullptr;
    IOReg *pipe = nullptr;
    char path[path_size];
    void *user_data = nullptr;
    file_done_callback done_callback = nullptr;
    bool end_seen = false;
};

// The reader gets an empty read first, and then the end.
int read_file(void *context, void *buffer, std::uint32_t length, std::uint32_t)
{
    auto *fh = static_cast<file_and_pipe *>(context);
    DBG_ASSERT_TEXT("NULL != fh", fh);
    DBG_ASSERT_TEXT("NULL != buffer", buffer);
    DBG_ASSERT_TEXT("0 != length", length != 0);
    std::size_t count = std::fread(buffer, 1, length, fh->file);
    // The end takes two empty reads in a row: a file of 10 bytes, read with a length of 4096,
    // gives 10, then 0, then -1.
    if (count == 0 && fh->end_seen)
        return -1;
    fh->end_seen = count == 0;
    return static_cast<int>(count);
}

// A file has no back channel.
int drop_answer(void *, void *buffer, std::uint32_t length, std::uint32_t)
{
    DBG_ASSERT_TEXT("NULL != buffer", buffer);
    // The buffer belongs to this function once it is written, and the full length is returned as
    // if it had been sent.
    mem_free(buffer);
    return static_cast<int>(length);
}

int control(void *context, int command, void *)
{
    if (command == pipe_port_id)
        return port_file;
    if (command == pipe_finished) {
        // The record is freed at the end of this block, so its path is still valid during the
        // callback.
        mem_owner<file_and_pipe> fh{static_cast<file_and_pipe *>(context)};
        connmgr_unregister_pipe(fh->pipe);
        std::fclose(fh->file);
        fh->done_callback(fh->path, fh->user_data);
    }
    return 0;
}

int feed_file(int argc, char **argv)
{
    if (argc != 2)
        return CMD_USAGE_ERROR;
    // A null callback would fail the assertion in file_to_pipe, so the command passes one that
    // does nothing.
    auto done = [](const char *, void *) {};
    if (file_to_pipe(argv[1], done, nullptr) == 0)
        return CMD_OK;
    cmd_printf("can't read %s\n", argv[1]);
    return CMD_ERROR;
}

}  // namespace

int file_to_pipe(const char *path, file_done_callback done_callback, void *user_data)
{
    DBG_ASSERT_TEXT("NULL != path", path);
    DBG_ASSERT_TEXT("NULL != done_callback", done_callback);
    mem_owner<file_and_pipe> fh{new (mem_system) file_and_pipe};
    if (!fh)
        return -1;
    // The callback may run after the caller's string is gone, so it gets this copy.
    std::snprintf(fh->path, sizeof(fh->path), "%s", path);
    fh->user_data = user_data;
    fh->done_callback = done_callback;
    fh->file = gloss_fopen(path, "r");
    if (!fh->file)
        return -1;
    connmgr_port_t port{.read = read_file,
                        .write = drop_answer,
                        .ioctl = control,
                        .context = fh.get(),
                        .type = e_Print};
    fh->pipe = connmgr_create_pipe(&port);
    if (!fh->pipe) {
        // Only the file needs closing by hand, since fh still owns the record.
        std::fclose(fh->file);
        return -1;
    }
    // The pipe owns the record from here on, and frees it when it ends.
    return PipeConnect(fh.release()->pipe, true) == 0 ? 0 : -1;
}

void file_to_pipe_cmd_register()
{
    constexpr char help[] = "Connects a file as a pipe to the connection manager <dirpath>";
    int status = cmd_register("file_to_pipe", help, "<dirpath>", help, feed_file);
    DBG_ASSERT(status == CMD_OK);
}
