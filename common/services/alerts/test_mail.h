// test_mail.h: OID_ADDRBOOK_SEND_TEST_EMAIL, which tries e-mail settings.
//
// Setting it to {"server":"mail.example.com","port":25,"user":"me@example.com","psw":"..."} sends a
// mail to that user, and {} one to the user of the stored settings. It reads as
// {"testing":false,"result":0}: whether a mail is on its way, and what became of the last one, as
// email_get_test_result() (alerts.h) gives it.
#pragma once

void email_test_mail_init();
