// foreign_pages.h: keeps web pages of other sites from using the printer through their readers'
// browsers.
//
// A browser adds the login that it has stored, and lets a page read the answers of its own site.
// Whoever has a name can lead it to his server for the page, and then to the printer.
#pragma once

class http_context;
struct request_head;

// Why the request is refused; null if it isn't. Programs may use any name for the printer.
const char *http_refuse_foreign_page(const http_context &request);

// Whether the User-Agent is a browser's. What takes something away with a GET must refuse these:
// every page can have its reader's browser send one, as for an image, and nothing tells whose page
// it was. For such a request no page can change this field.
bool http_names_browser(const request_head &head);
