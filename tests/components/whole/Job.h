// Work that hosts do again and again. A round makes its components, connects, transfers, checks
// what has arrived, and destroys them; rounds may run on several threads at once. The job owns its
// servers.
#pragma once

#include <functional>
#include <string>

struct Job {
    std::string name;
    std::function<void()> round;
};

Job EdiJob();
Job CertificateJob();
Job MllpJob(bool ownTls);
Job SftpJob();
Job FtpJob(bool ownTls);
Job MailJob();
Job As2Job();
