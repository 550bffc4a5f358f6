"""usage: asyncssh_server.py PORT KEYS

An asyncssh server with all its algorithms, which serves its working folder. The user's name chooses
the authentication; the password is "secret".
"""
import asyncio
import glob
import sys
import warnings

warnings.simplefilter("ignore")
import asyncssh

port, keys = int(sys.argv[1]), sys.argv[2]


class Server(asyncssh.SSHServer):
    def connection_made(self, connection):
        self.connection = connection

    def begin_auth(self, user):
        self.user = user
        self.connection.send_auth_banner("Welcome")
        return user != "guest"

    def password_auth_supported(self):
        return self.user != "prompts"

    def validate_password(self, user, password):
        if user == "expired":
            raise asyncssh.PasswordChangeRequired("Too old")
        return password == "secret"

    def change_password(self, user, old, new):
        return (old, new) == ("secret", "n3w-word")

    def kbdint_auth_supported(self):
        return self.user == "prompts"

    def get_kbdint_challenge(self, user, language, submethods):
        return "Gate", "Answer both", "", [(" Password: ", False), ("Code: ", True)]

    def validate_kbdint_response(self, user, answers):
        if answers == ["secret", "4711"]:
            return "Gate", "Thank you", "", []
        return answers in ([], ["", ""])  # shows who answers without being told to

    def public_key_auth_supported(self):
        return True

    def validate_public_key(self, user, key):
        return user != "prompts"


async def main():
    host_keys = [asyncssh.read_private_key(name) for name in glob.glob(keys + "/host_*_key")]
    host_keys.append(asyncssh.generate_private_key("ssh-ed448"))
    await asyncssh.listen("127.0.0.1", port, server_factory=Server, server_host_keys=host_keys,
                          sftp_factory=True, sftp_version=6, encryption_algs="*", mac_algs="*",
                          kex_algs="*", compression_algs="*", signature_algs="*", gss_host=None,
                          rekey_bytes=100000)
    await asyncio.Future()


asyncio.run(main())
