// pdf_fixture.h: the host's tools for PDF documents.
#pragma once

#include "testing/host_tool.h"

// Runs a shell command in a folder of its own, where the document is "in.pdf". Returns what the
// command prints.
inline std::string run_pdf_tool(const std::string &document, const std::string &command)
{
    return run_host_tool(
        "d=$(mktemp -d) && trap 'rm -r $d' EXIT && cd $d && cat >in.pdf && " + command, document);
}
