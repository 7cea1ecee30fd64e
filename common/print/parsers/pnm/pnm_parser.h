// pnm_parser.h: the language "PNM", an aid for work on the JPEG codec. It prints nothing, and the
// product doesn't start it.
//
// It takes a raw grey (P5) or colour (P6) image whose header has four lines: the type, a comment,
// width and height, the range. Each strip of at most 1 MiB becomes a JPEG file of its own,
// "/Region1/enc.N.jpg".
#pragma once

void jpeg_pnm_parser_init();
