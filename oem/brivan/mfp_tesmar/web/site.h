// site.h: the printer's web site. Its files are in romfiles/files/web; docs/web.md describes it.
#pragma once

// Registers the site with the web server. After http_init().
void web_site_init();
