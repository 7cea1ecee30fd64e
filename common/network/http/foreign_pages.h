// foreign_pages.h: keeps web pages of other sites from using the printer through their readers'
// browsers.
//
// A browser adds the printer's stored login to whatever a page sends there. It also lets a page
// read the answers of its own site, and that may be the printer: whoever owns a domain name can
// have it lead to his server first, which sends the page, and then to the printer (DNS rebinding).
#pragma once

class http_context;

// Why the request is refused; null if it isn't. Only browsers must use one of the printer's own
// names.
const char *http_refuse_foreign_page(const http_context &request);
