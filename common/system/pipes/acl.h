// acl.h: service commands in the print data, behind "@PJL ENTER LANGUAGE=ACL". See docs/acl.md.
// Their parser is in common/print/parsers/acl; modules below it register commands, too.
//
// Commands and responses are blocks of 16 bytes, with numbers in big-endian order:
//
//   command    0-1 0x00AC   2-3 code   4-15 parameters
//   response   0-1 0x00AC   2-3 code   4-5 status (1 done, 0 failed)   6-15 results
#pragma once

#include <cstdint>

struct IOReg;

constexpr std::uint32_t acl_block_size = 16;
constexpr std::uint16_t acl_prefix = 0x00AC;
constexpr unsigned acl_parameters_offset = 4;
constexpr unsigned acl_status_byte = 5;  // the low one; the other is always 0
constexpr unsigned acl_results_offset = 6;

// The codes of the printer's basic commands. Other modules number their own.
enum acl_code : std::uint16_t {
    acl_build_information = 0x0010,
    acl_reset = 0x0011,
    acl_report_page = 0x0012,
    acl_read_counters = 0x0013,
    acl_clear_counters = 0x0014,
    acl_firmware_download = 0x0015,
    acl_restore_factory_settings = 0xFF1A,
};

// Carries out a command, whose 16 bytes are `block`, in the thread "ACLPar". It reads the data that
// follow the block, and writes the response. Returns 0, or -1 when the position in the data is
// lost: the rest of the job is then passed over.
using acl_handler = int (*)(IOReg *pipe, const std::uint8_t *block, std::uintptr_t context);

// Harmless: it changes nothing that is stored, shows no secret, and doesn't reset the printer. The
// other commands need service access when they come over the network, or from the middle of another
// job's data (IOReg::may_be_content).
enum acl_access : std::uint8_t { acl_restricted, acl_harmless };

// Each code may be registered once. May come before acl_init().
void acl_register_cmd(std::uint16_t code, acl_handler handler, std::uintptr_t context,
                      acl_access access = acl_restricted);

// A response with status 1 and no results, for the pipe's write(). Waits for memory if need be.
std::uint8_t *acl_build_response(std::uint16_t code);
// Writes a response without results.
void acl_send_status(IOReg *pipe, std::uint16_t code, bool is_done);

// The boot loader's word, which the build information repeats. Returns 0.
int acl_set_boot_word(std::uint32_t value);

// Returns at once. The printer lets the running jobs end, shuts down, and resets.
void acl_request_restart();

void acl_init();
