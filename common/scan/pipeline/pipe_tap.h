// pipe_tap.h: sends copies of one stage's rows to a host, for developers: "scan ip" names the host,
// and "scan pipetap" the stage.
//
// Each channel of the stage has a TCP connection to port 50210 and up. Text lines describe the
// rows, and an empty line ends them. Then follow the rows alone:
//
//     pipetap/2.0
//     pixels_per_row: 2480
//     pixels_per_row_padded: 2496
//     total_rows: 3507
//     bits_per_pixel: 24
//     data_type: rgb
//
// Each line ends with CR and LF. Planes have a connection each, and the type of their colour. A
// host that stops reading holds the scan up for 30 s, and then loses the connection.
#pragma once

#include <cstdint>
#include <span>

#include "common/scan/buffers/icebuf.h"
#include "common/scan/pipeline/pipe.h"

// An IPv4 address as tcpip has it. 0 sends to nobody.
void pipe_tap_set_address(std::uint32_t address);

struct pipe_tap_rows {
    scan_data_type type;
    std::uint32_t pixels, padded_pixels;
    std::uint32_t rows;
    std::uint32_t bits_per_pixel;
};
// Connects when this is the stage to tap, and there is a host.
void pipe_tap_open(pipe_tap tap, std::span<const std::uint8_t> channels, const pipe_tap_rows &rows);
// Does nothing for other stages than the tapped one.
void pipe_tap_send(pipe_tap tap, const icebuf &buffer);
void pipe_tap_close();
