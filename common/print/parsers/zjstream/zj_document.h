// zj_document.h: turns the chunks of one ZjStream document into pages.
#pragma once

class parser_job;

bool zj_parse_document(parser_job &job);
