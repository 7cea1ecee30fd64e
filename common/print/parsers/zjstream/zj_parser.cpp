#include "common/print/parsers/zjstream/zj_parser.h"

#include "common/print/parsers/support/print_parser.h"
#include "common/print/parsers/zjstream/zj_chunks.h"
#include "common/print/parsers/zjstream/zj_document.h"

namespace {

constexpr parser_language languages[] = {{"ZJS", zj_signature, zj_begins_document}};

constexpr print_parser_definition definition{
    .identity = {"ZJPar", "ZJParseQ", ZJPARSERID, languages},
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
