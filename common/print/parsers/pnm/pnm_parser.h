// pnm_parser.h: the language "PNM", an aid for work on the JPEG codec. It prints nothing, and the
// product doesn't start it.
//
// It takes a raw grey (P5) or colour (P6) image whose header has four lines: the type, a comment,
// width and height, the range. Each strip of at most 1 MiB, or of one row of MCUs where that is
// more, becomes a JPEG file of its own, "/Region1/enc.N.jpg". "jpeg _file" switches the files off.
#pragma once

void jpeg_pnm_parser_init();
