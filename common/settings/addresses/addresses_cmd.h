// addresses_cmd.h: the debug command "addrbook", which shows and changes the e-mail contacts.
#pragma once

void addrbook_cmd_register();
