// includes.h: fills the printer's values into a page.
//
//   {{NAME}}                    the value, always escaped; empty if there is none
//   {{label NAME}}              the label of the choice that the value stands for
//   {{field NAME}}              a labelled form control for a setting
//   {{if NAME}} … {{end}}       if the value is neither empty nor 0
//   {{if NAME=text}} … {{end}}  if it is that text; either may have an {{else}}
//   {{file head.html}}          another file of the same folder, filled in the same way
//   {{each LIST row.html}}      that file once for each row of a list
//
// NAME is an OID of the web's table (web_values.h), or one of the page's variables. A row's own
// variables and lists come first.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "common/network/http/syntax.h"

struct page_list;

struct page_row {
    http_pairs variables;
    std::vector<page_list> lists;
};

struct page_list {
    std::string name;
    std::vector<page_row> rows;
};

struct page_context {
    http_pairs variables;
    // After a failed save: what the user had entered, and which of it was wrong. The variable
    // "fault" says why.
    http_pairs entered;
    std::string wrong_name;
    std::vector<page_list> lists;
};

// Nothing if the file can't be read.
std::optional<std::string> web_read_file(const std::string &path);

// Nothing if a file is missing.
std::optional<std::string> web_fill_page(const std::string &folder, std::string_view file,
                                         const page_context &context);
