// host_errors.h: the host's error numbers as the stack's. Only the stack itself uses it.
#pragma once

int tcpip_error_of_host(int host_error);
