// capture.cpp: the file is written with the most significant byte first, as its magic number shows.
#include "machine/network/capture.h"

#include "machine/network/packets.h"

namespace machine {
namespace {

constexpr std::uint32_t magic = 0xA1B2C3D4;  // times are in microseconds
constexpr std::uint32_t version_2_4 = 0x00020004;
constexpr std::uint32_t longest_record = 65535;
constexpr std::int64_t microseconds_per_second = 1'000'000;

bytes words(std::initializer_list<std::int64_t> values)
{
    bytes all;
    for (std::int64_t value : values)
        append_be32(all, static_cast<std::uint32_t>(value));
    return all;
}

}  // namespace

cable::frame_handler capture(link_type link, cable::frame_handler write, nanoseconds power_on,
                             bool continues)
{
    constexpr std::int64_t time_zone = 0, accuracy = 0;  // nobody uses these
    if (!continues)
        write(words({magic, version_2_4, time_zone, accuracy, longest_record,
                     static_cast<std::uint32_t>(link)}));
    return [write = std::move(write), power_on](frame_view passing) {
        std::int64_t time = (power_on + now()) / 1us;
        // The record has the whole frame, so its two lengths are the same.
        bytes record = words({time / microseconds_per_second, time % microseconds_per_second,
                              std::ssize(passing), std::ssize(passing)});
        append(record, passing);
        write(record);
    };
}

}  // namespace machine
