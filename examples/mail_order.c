/* usage: mail_order SERVER PORT FROM TO FILE
   Mails an order as an attachment. With MAIL_USER and MAIL_PASSWORD it logs in, under TLS. */
#include <quorveledi.h>
#include <stdio.h>
#include <stdlib.h>

/* Builds one HTML mail with an attachment on a single mailer object and sends it. Set and Call
   pass the library's result on, where 0 means success, so main can join all steps with ||. The
   first step that fails ends the chain, and the mail goes out only after everything before it has
   worked. */
static int Set(void* mailer, int property, const void* value) {
    return QuorvelEDI_HTMLMailer_Set(mailer, property, 0, value, 0);
}

static int Call(void* mailer, int method, const char* argument) {
    /* One argument is passed, and the second slot stays NULL. */
    void* arguments[2] = {(void*)argument};
    int lengths[2] = {0};
    return QuorvelEDI_HTMLMailer_Do(mailer, method, 1, arguments, lengths, NULL);
}

int main(int count, char* arguments[]) {
    if (count != 6) {
        fputs("usage: [MAIL_USER=... MAIL_PASSWORD=...] mail_order SERVER PORT FROM TO FILE\n",
              stderr);
        return 2;
    }
    void* mailer = QuorvelEDI_HTMLMailer_Create(NULL, NULL, NULL, 0);
    /* Sending has to stay last, since nothing set after it could reach the mail. The || makes this
       1 for whatever error came up, so the real code is fetched from the mailer below. */
    const int failed =
        Call(mailer, QUORVELEDI_HTMLMAILER_DO_CONFIG, "Charset=utf-8") ||
        Set(mailer, QUORVELEDI_HTMLMAILER_MAIL_SERVER, arguments[1]) ||
        Set(mailer, QUORVELEDI_HTMLMAILER_MAIL_PORT, QUORVELEDI_INT(atoi(arguments[2]))) ||
        Set(mailer, QUORVELEDI_HTMLMAILER_SSL_ENABLED,
            QUORVELEDI_INT(getenv("MAIL_USER") != NULL)) ||
        Set(mailer, QUORVELEDI_HTMLMAILER_USER, getenv("MAIL_USER")) ||
        Set(mailer, QUORVELEDI_HTMLMAILER_PASSWORD, getenv("MAIL_PASSWORD")) ||
        Set(mailer, QUORVELEDI_HTMLMAILER_FROM, arguments[3]) ||
        Set(mailer, QUORVELEDI_HTMLMAILER_TO, arguments[4]) ||
        Set(mailer, QUORVELEDI_HTMLMAILER_SUBJECT, "Order for Müller & Söhne") ||
        Set(mailer, QUORVELEDI_HTMLMAILER_MESSAGE_HTML, "<p>Our <b>order</b> is attached.</p>") ||
        Call(mailer, QUORVELEDI_HTMLMAILER_DO_ADD_ATTACHMENT, arguments[5]) ||
        Call(mailer, QUORVELEDI_HTMLMAILER_DO_SEND, NULL);
    if (failed) {
        fprintf(stderr, "error %d: %s\n", QuorvelEDI_HTMLMailer_GetLastErrorCode(mailer),
                QuorvelEDI_HTMLMailer_GetLastError(mailer));
    } else {
        puts("accepted");
    }
    /* The error text is read from the mailer, so it goes only after the report. */
    QuorvelEDI_HTMLMailer_Destroy(mailer);
    return failed;
}
