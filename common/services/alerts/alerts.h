// alerts.h: the e-mails that the printer writes on its own: when toner or paper runs out or a sheet
// jams, and to try the e-mail settings.
#pragma once

struct email_message;

// Sends a test mail, unless one with the same account is on its way. One with another account takes
// the place of that one, whose server may be silent for minutes. Never waits. Returns false when
// too many mails wait already.
bool email_post_test_mail(const email_message &message);
// Whether a test mail is on its way.
bool email_get_testing();
// What became of the last one: 0, or see email_result_text().
int email_get_test_result();
// Whether the last one had this message's server, port, user name and password.
bool email_was_tested(const email_message &message);

// Starts all that has to do with e-mail, the commands "email" too.
void email_init();
