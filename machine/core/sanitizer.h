// sanitizer.h: defines MACHINE_ADDRESS_SANITIZER in builds with that sanitizer, of either compiler.
#pragma once

#if defined(__SANITIZE_ADDRESS__)
#define MACHINE_ADDRESS_SANITIZER
#elif defined(__has_feature)
#if __has_feature(address_sanitizer)
#define MACHINE_ADDRESS_SANITIZER
#endif
#endif
