// email_cmd.h: the debug commands "email", which send an e-mail step by step.
#pragma once

void email_cmd_register();
