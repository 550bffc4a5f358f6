/*
 * Stores, fetches and deletes a file of 20000 bytes per round on one shared OpenSSH server.
 */
#include <memory>

#include "components/sftp/SftpHost.h"
#include "components/whole/Job.h"

Job SftpJob() {
    const auto server = std::make_shared<peers::Server>();
    EXPECT_TRUE(StartOpenSsh(*server, {.configuration = "MaxStartups 100\n"}));
    const auto numbers = std::make_shared<std::atomic<int>>();
    return {"SFTP", [=] {
                SftpHost sftp(*server);
                // Counting atomically keeps parallel rounds from writing to the same remote file.
                const std::string name = "file" + std::to_string(++*numbers);
                sftp.ExpectRoundTrip(20000, name);
                EXPECT_EQ(sftp.Call(SFTP_DO(DELETE_FILE), name), 0) << sftp.LastError();
            }};
}
