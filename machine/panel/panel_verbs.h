// panel_verbs.h: the orders "press" and "panel".
#pragma once

namespace machine {

class panel_controller;
class printer_operator;

void add_panel_verbs(printer_operator &person, panel_controller &panel);

}  // namespace machine
