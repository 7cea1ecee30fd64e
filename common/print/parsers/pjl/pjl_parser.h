// pjl_parser.h: the PJL that hosts send around their documents.
//
//     @PJL JOB ...                      @PJL EOJ ...
//     @PJL ENTER LANGUAGE = name        any name that a parser has registered
//     @PJL SET COPIES = 1..999          DENSITY = 1..5        ECONOMODE = ON | OFF
//     @PJL ECHO text                    @PJL INFO ID | STATUS | PAGECOUNT
//
// Other lines are ignored, and a document in an unknown language is dropped. Without ENTER LANGUAGE
// a document is known by its signature. Settings last until EOJ, a pause behind the document, or
// the end of the connection.
//
// The interpreter has a PJL of its own, which only the printer's report pages reach.
#pragma once

void pjl_parser_init();
