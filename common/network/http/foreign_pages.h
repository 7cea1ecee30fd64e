// foreign_pages.h: keeps web pages of other sites from using the printer through their readers'
// browsers.
//
// A browser adds the login that it has stored, and lets a page read the answers of its own site.
// Whoever has a name can lead it to his server for the page, and then to the printer.
#pragma once

class http_context;

// Why the request is refused; null if it isn't. Programs may use any name for the printer.
const char *http_refuse_foreign_page(const http_context &request);
