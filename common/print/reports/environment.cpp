// environment.cpp: the firmware's log and files, for the page writer.
#include "common/print/reports/writer/environment.h"

#include "common/files/syscalls/gloss.h"
#include "common/print/print_log.h"
#include "common/print/reports/writer/writer.h"

void ipage_log(const char *format, ...)
{
    // dbg_vprintf() is given no log level, so the level is checked here.
    if (!logger_enabled(print_log_id, LOG_NOTICE))
        return;
    std::va_list arguments;
    va_start(arguments, format);
    dbg_vprintf(format, arguments);
    va_end(arguments);
}

int ipage_append_file(ipage_writer &writer, const char *path)
{
    int file = gloss_open(path, gloss_read_only);
    if (file < 0)
        return -1;
    gloss_stat_t status{};
    // Doesn't return, so that the file is still closed. The mark makes the collector discard the
    // whole job.
    if (gloss_fstat(file, &status) != 0)
        writer.failed = true;
    std::span<std::uint8_t> room = ipage_reserve(writer, status.size);
    // A short read counts as a failure too, since the reserved room would be filled only in part.
    if (!room.empty() && gloss_read(file, room.data(), status.size) != std::ssize(room))
        writer.failed = true;
    gloss_close(file);
    return static_cast<int>(status.size);
}
