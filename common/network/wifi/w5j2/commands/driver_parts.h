// driver_parts.h: what the sources of the driver's core share, and what the card needs of them to
// start it, to stop it and to bring it the module's transfers.
#pragma once

#include "common/network/wifi/w5j2/commands/command_codes.h"
#include "common/network/wifi/w5j2/commands/commands.h"

// --- for the card

// Forgets the last module. Requests are taken from here on.
void dlan_attach_adapter();
// Returns 0, or -1 when the module refuses the firmware, or doesn't start it.
int dlan_load_chip_firmware(byte_span image);
// Sends the commands that bring up the module and its interfaces. Calls wosl_init_done() when all
// are answered. Returns 0, or -1 when they can't be sent.
int dlan_start_chip_firmware();
// Ends all requests. When it returns, no thread is in the main loop, and nothing is left.
void dlan_stop_adapter();

// A read has ended. Run the main loop afterwards.
void dlan_usb_read_done(dlan_buffer transfer, dlan_port port);
// A write has ended: 0, or -1 when it failed. Run the main loop afterwards.
void dlan_usb_write_done(dlan_buffer transfer, dlan_port port, int status);

// The firmware has started: 0, or -1 when it has failed.
void wosl_init_done(int status);
// Ends a request that was pending. `status` is a dlan_status.
void wosl_ioctl_complete(dlan_request_rec &request, int status);
// Synchronous transfers on the command port. They return the bytes transferred, or -1.
int wlan_write_data_sync(std::span<std::uint8_t> data, std::uint32_t time_limit_ms);
int wlan_read_data_sync(std::span<std::uint8_t> data, std::uint32_t time_limit_ms);

// --- the queue of commands

// One is waiting, and none is on its way.
bool wlan_can_send_command();
// Call it when wlan_can_send_command(). Returns 0, or -1 when it couldn't be sent.
int wlan_send_next_command();
bool wlan_has_commands();      // waiting, or on their way
bool wlan_has_sent_command();  // not yet answered
void wlan_handle_command_response(byte_span answer);
void wlan_command_write_done(int status);  // 0, or -1 when it failed
// Completes their requests with DLAN_COMMAND_CANCELLED, but for one whose answer is being read.
void wlan_cancel_all_commands();
// Allows the module to sleep. Returns 0, or -1 when that couldn't be sent.
int wlan_send_sleep_confirm();

// --- the start-up

// Call it after each successful answer while the module starts. When an interface has had its last
// command, goes on with the next interface, or ends the start.
void wlan_go_on_starting(std::uint16_t answered_code);
// Ends the start, or the warm reset, as failed.
void wlan_fail_start();
// Nobody waits for the end of this warm reset any longer.
void wlan_forget_warm_reset(const dlan_request_rec &request);

// --- signs of life for the module: WLAN_REQ_IDLE_TIMERS

// Begins or ends them, as the request says.
void wlan_set_heartbeat(const dlan_request_rec &request);
void wlan_stop_heartbeat();
// A transfer has reached the module.
void wlan_note_write();

// --- tables of commands

// The interface's command with this code, or null.
const dlan_command_row *wlan_find_command(const dlan_priv_rec &priv, std::uint16_t code);
std::span<const dlan_command_row> wlan_startup_commands();
std::span<const dlan_command_row> wlan_security_commands();
// A command that only carries values, or null.
const dlan_command_row *wlan_find_value_command(std::uint16_t code);
