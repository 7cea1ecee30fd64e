// scan_acl.h: the scanner's service commands: see docs/acl.md.
#pragma once

void scan_acl_register();
