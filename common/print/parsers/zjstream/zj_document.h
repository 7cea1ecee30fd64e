// zj_document.h: turns the chunks of one ZjStream document into pages.
#pragma once

class parser_job;

// Reads it from its signature on. Returns whether all of it was sent.
bool zj_parse_document(parser_job &job);
