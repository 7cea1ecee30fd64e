// zj_parser.h: prints ZjStream, the pages that a host has halftoned and JBIG-coded itself.
//
// The planes stay coded until the video thread decodes them. The format: see zj_chunks.h.
#pragma once

void zj_parser_init();
