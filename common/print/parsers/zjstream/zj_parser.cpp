#include "common/print/parsers/zjstream/zj_parser.h"

#include "common/print/parsers/support/print_parser.h"
#include "common/print/parsers/zjstream/zj_chunks.h"
#include "common/print/parsers/zjstream/zj_document.h"

namespace {

constexpr print_language languages[] = {{"ZJS", zj_signature}};

constexpr print_parser_definition definition{
    .thread_name = "ZJPar",
    .queue_name = "ZJParseQ",
    .log_prefix = "ZJS",
    .module = ZJPARSERID,
    .resource = resource_zj_parser,
    .job_type = ejob_zjs_host_print,
    .doc_type = e_ZJS_DOCUMENT,
    .languages = languages,
    .parse = zj_parse_document,
};

print_parser parser;

}  // namespace

void zj_parser_init()
{
    parser.start(definition);
}
