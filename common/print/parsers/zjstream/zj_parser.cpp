/*
 * Hands the shared print parser a constant description of ZjStream: the names of its thread and
 * queue, the signature and check that recognise a document, and the function that parses one.
 * Nothing runs until zj_parser_init() starts the parser.
 */
#include "common/print/parsers/zjstream/zj_parser.h"

#include "common/print/parsers/support/print_parser.h"
#include "common/print/parsers/zjstream/zj_chunks.h"
#include "common/print/parsers/zjstream/zj_document.h"

namespace {

constexpr parser_language languages[] = {
    {.name = "ZJS", .signature = zj_signature, .is_document = zj_begins_document}};

constexpr print_parser_definition definition{
    .identity = {.thread_name = "ZJPar",
                 .queue_name = "ZJParseQ",
                 .module = ZJPARSERID,
                 .languages = languages},
    .log_prefix = "ZJS",
    .resource = resource_zj_parser,
    .job_type = ejob_zjs_host_print,
    .doc_type = e_ZJS_DOCUMENT,
    .parse = zj_parse_document,
};

print_parser parser;

}  // namespace

void zj_parser_init()
{
    parser.start(definition);
}
