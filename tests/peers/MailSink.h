// An SMTP server (aiosmtpd) that keeps what it gets, and refuses recipients that start with "bad".
#pragma once

#include "peers/Server.h"

namespace peers {

class MailSink {
public:
    struct Mail {
        std::string envelope;  // the sender, then the recipients, with blanks between them
        std::string content;
    };

    [[nodiscard]] testing::AssertionResult Start() {
        return server_.Start(
            {.arguments = {"python3", "@FOLDER@/sink.py"}, .files = {{"sink.py", kProgram}}});
    }
    int Port() const { return server_.Port(); }

    // In the order of their arrival. A mail is here before its sender hears that it was accepted.
    std::vector<Mail> Received() const {
        std::vector<Mail> mails;
        for (std::string text;
             !(text = server_.Folder().Content(std::to_string(mails.size()))).empty();) {
            const std::size_t end = text.find('\n');
            mails.push_back({text.substr(0, end), text.substr(end + 1)});
        }
        return mails;
    }

private:
    static constexpr char kProgram[] = R"(
import asyncio, itertools
from aiosmtpd.smtp import SMTP
numbers = itertools.count()
class Handler:
    async def handle_RCPT(self, server, session, envelope, address, options):
        if address.startswith('bad'):
            return '550 No such user'
        envelope.rcpt_tos.append(address)
        return '250 OK'
    async def handle_DATA(self, server, session, envelope):
        with open(str(next(numbers)), 'wb') as file:
            file.write(' '.join([envelope.mail_from] + envelope.rcpt_tos).encode() + b'\n')
            file.write(envelope.original_content)
        return '250 OK'
loop = asyncio.new_event_loop()
loop.run_until_complete(loop.create_server(
    lambda: SMTP(Handler(), hostname='localhost', loop=loop), '127.0.0.1', @PORT@))
loop.run_forever()
)";

    Server server_;
};

}  // namespace peers
