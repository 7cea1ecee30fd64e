// base64_files.cpp: the "base64" commands that work on files.
#include "common/base/digest/base64.h"
#include "common/base/shell/cmd.h"
#include "common/files/syscalls/gloss.h"
#include "common/files/whole_files/files.h"

namespace {

constexpr std::uint32_t stored_mode = 0766;  // nothing checks permissions

// A file as a source of bytes, read piece by piece.
struct file_input {
    int descriptor;
    std::uint8_t buffer[256];
    int length;
    int next;
};

int read_byte(void *input)
{
    auto &file = *static_cast<file_input *>(input);
    if (file.next == file.length) {
        file.length = gloss_read(file.descriptor, file.buffer, sizeof file.buffer);
        file.next = 0;
        if (file.length <= 0) {
            file.length = 0;
            return -1;
        }
    }
    return file.buffer[file.next++];
}

void print_character(std::uint8_t ch, void *)
{
    cmd_printf("%c", ch);
}

int cat(int argc, char **argv)
{
    if (argc != 2)
        return CMD_USAGE_ERROR;
    file_input file{.descriptor = gloss_open(argv[1], gloss_read_only), .length = 0, .next = 0};
    if (file.descriptor < 0) {
        cmd_printf("File open error\n");
        return CMD_ERROR;
    }
    base64_encode_stream(read_byte, &file, print_character, nullptr);
    gloss_close(file.descriptor);
    return CMD_OK;
}

int store(int argc, char **argv)
{
    if (argc != 3)
        return CMD_USAGE_ERROR;
    char *data = argv[1];
    const char *path = argv[2];
    int length = base64_decode_string(data, data);
    if (length < 0) {
        cmd_printf("Invalid base64 data\n");
        return CMD_ERROR;
    }
    int file = gloss_open(path, gloss_write_only | gloss_create | gloss_append);
    if (file < 0) {
        cmd_printf("File open error\n");
        return CMD_ERROR;
    }
    int written = gloss_write(file, data, static_cast<std::uint32_t>(length));
    bool closed = gloss_close(file) == 0;
    if (length == 0 || written != length || !closed) {
        cmd_printf("Write failure\n");
        return CMD_ERROR;
    }
    gloss_chmod(path, stored_mode);
    return CMD_OK;
}

constexpr cmd_definition commands[] = {
    {"base64 cat", "Cat a file in base64 format", "<filename>",
     "This command produces a base64 encoded block of data. It encodes the data from the specified "
     "file.",
     cat},
    {"base64 store", "Append a decoded base64 string to a file", "<base64 string> <filename>",
     "This command stores a decoded base64 string to a specified file (it appends).", store},
};

}  // namespace

void base64_file_cmd_register()
{
    cmd_register_all(commands);
}
