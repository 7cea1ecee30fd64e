// operator_desk.h: how orders reach the printer's operator: from the terminal, from a script, and
// from `./printer --do`, which connects to the socket "operator" in the state folder.
#pragma once

#include <optional>
#include <string>

#include "machine/operator/operator.h"

// Begins to take orders at the socket. Without one, only a warning is printed.
void operator_desk_open(machine::printer_operator &person, const std::string &state_folder);

// Has the order carried out, and waits for its answer. For any host thread but the core's.
machine::printer_operator::answer operator_desk_carry_out(const std::string &order);

// The other side: gives the order to the printer that runs on that folder. Nothing when there is
// none.
std::optional<machine::printer_operator::answer> operator_desk_send(const std::string &state_folder,
                                                                    const std::string &order);
// Says on the error output why no printer answers on that folder. Returns the exit status.
int operator_desk_explain_silence(const std::string &state_folder);
// For `--do`: gives the order to the printer that runs on that folder, and prints the answer.
// Returns the exit status: 0 done, 1 refused, 2 no printer.
int operator_desk_send_and_print(const std::string &state_folder, const std::string &order);
