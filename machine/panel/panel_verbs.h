// panel_verbs.h: the orders "press", "tap" and "panel", and the panel's part of "wait".
#pragma once

namespace machine {

class panel_controller;
class paper_path;
class printer_operator;

// The sheets that come out tell whether a job is still at work.
void add_panel_verbs(printer_operator &person, panel_controller &panel, const paper_path &paper);

}  // namespace machine
