// jpeg_log.h: the log lines of all JPEG code. Pointers may be given for "%#x".
#pragma once

#include <cstdint>
#include <type_traits>

#include "common/base/debug/logger.h"

constexpr logger_log_id_t jpeg_log_id = logger_id(LOG_JPEG, 21);  // all are submodule 21

template <typename T>
auto jpeg_printable(T value)
{
    if constexpr (std::is_pointer_v<T> && !std::is_convertible_v<T, const char *>)
        return static_cast<std::uint32_t>(reinterpret_cast<std::uintptr_t>(value));
    else
        return value;
}

// Prints whatever the log levels are.
template <typename... Values>
void jpeg_print(const char *format, Values... values)
{
    dbg_printf(format, jpeg_printable(values)...);
}

#define JPEG_LOG(level, ...)                                                                       \
    (logger_enabled(jpeg_log_id, level) ? jpeg_print(__VA_ARGS__) : static_cast<void>(0))
#define JPEG_ERROR(...) JPEG_LOG(LOG_ERR, __VA_ARGS__)
#define JPEG_NOTE(...) JPEG_LOG(LOG_NOTICE, __VA_ARGS__)
#define JPEG_INFO(...) JPEG_LOG(LOG_INFO, __VA_ARGS__)

inline const char *jpeg_plural(std::int64_t count)
{
    return count == 1 ? "" : "s";
}
