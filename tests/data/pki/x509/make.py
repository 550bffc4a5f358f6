#!/usr/bin/python3
# Makes the certificates of this folder, with python3-cryptography 38 (later ones refuse MD5).
import datetime
import ipaddress
import pathlib

from cryptography import x509
from cryptography.hazmat.primitives import hashes, serialization
from cryptography.hazmat.primitives.asymmetric import dsa, ec, ed25519, rsa
from cryptography.x509.name import _ASN1Type
from cryptography.x509.oid import ExtendedKeyUsageOID as Use, NameOID

FOLDER = pathlib.Path(__file__).parent
START = datetime.datetime(2001, 2, 3, 4, 5, 6)
PAST = datetime.datetime(2002, 1, 1)
FAR = datetime.datetime(2201, 7, 8, 9, 10, 11)
HOST = "www.bank.example"
made = {}


def common_name(text):
    return x509.Name([x509.NameAttribute(NameOID.COMMON_NAME, text)])


def make(file, issuer=None, extensions=(), name=None, key=None, end=FAR, digest=hashes.SHA256()):
    key = key or ec.generate_private_key(ec.SECP256R1())
    name = name or common_name(file)
    made[file] = name, key
    issuer_name, issuer_key = made[issuer or file]
    builder = x509.CertificateBuilder(issuer_name, name, key.public_key(), 0x80, START, end)
    for extension in extensions:
        builder = builder.add_extension(extension, isinstance(extension, x509.BasicConstraints))
    der = builder.sign(issuer_key, digest).public_bytes(serialization.Encoding.DER)
    (FOLDER / f"{file}.der").write_bytes(der)


def names(*items):
    return x509.SubjectAlternativeName([x509.DNSName(i) if isinstance(i, str) else i for i in items])


def address(text):
    return x509.IPAddress(ipaddress.ip_address(text))


CA = [x509.BasicConstraints(True, None)]
BANK = [names(HOST)]

make("root", None, CA, key=rsa.generate_private_key(65537, 2048))
make("middle", "root", [x509.BasicConstraints(True, 0)])
make("leaf", "middle", BANK)
make("direct", "root", BANK, key=rsa.generate_private_key(65537, 2048))
make("expired", "root", BANK, end=PAST)
make("md5", "root", BANK, digest=hashes.MD5())
make("client", "root", BANK + [x509.ExtendedKeyUsage([Use.CLIENT_AUTH])])
make("self-signed", None, BANK)
make("self-signed-client", None, BANK + [x509.ExtendedKeyUsage([Use.CLIENT_AUTH])])

for issuer, arguments in {
    "bare-root": dict(),
    "md5-root": dict(extensions=CA, key=made["direct"][1], digest=hashes.MD5()),
    "dsa-root": dict(extensions=CA, key=dsa.generate_private_key(1024)),
    "ed-root": dict(extensions=CA, key=ed25519.Ed25519PrivateKey.generate(), digest=None),
    "no-ca-root": dict(extensions=[x509.BasicConstraints(False, None)]),
    "expired-middle": dict(issuer="root", extensions=CA, end=PAST),
    "too-deep": dict(issuer="middle", extensions=CA),
}.items():
    make(issuer, **arguments)
    digests = {"dsa-root": hashes.SHA1(), "ed-root": None}
    make(f"under-{issuer}", issuer, BANK, digest=digests.get(issuer, hashes.SHA256()))
make("under-direct", "direct", BANK)
make("under-client", "client", BANK)

ANY_USE = [x509.ExtendedKeyUsage([Use.ANY_EXTENDED_KEY_USAGE])]
make("any-use", None, CA + ANY_USE)
make("under-any-use", "any-use", BANK + ANY_USE)

for issuer in "old-ca", "new-ca":
    make(issuer, None, CA, name=common_name("renewed"))
    make(f"under-{issuer}", issuer, BANK)
make("new-with-old", "old-ca", CA + [x509.SubjectKeyIdentifier(b"new"),
                                     x509.AuthorityKeyIdentifier(b"old", None, None)],
     name=common_name("renewed"), key=made["new-ca"][1])

make("fit-ca", None, CA, name=common_name("corrected"))
make("under-fit-ca", "fit-ca", BANK)
for file, extension in {
    "unfit-ca": x509.BasicConstraints(False, None),
    "narrow-ca": x509.NameConstraints([x509.DNSName("shop.example")], None),
}.items():
    make(file, None, [extension], name=common_name("corrected"), key=made["fit-ca"][1])

for depth in range(12):
    make(f"deep-{depth}", f"deep-{depth - 1}" if depth > 0 else None, CA + BANK)

make("limited", "root", CA + [x509.NameConstraints([x509.DNSName("shop.example")], None)])
make("within-limit", "limited", name=common_name("www.shop.example"))
make("beyond-limit", "limited", BANK)
make("beyond-limit-cn", "limited", name=common_name(HOST))
make("beyond-limit-star", "limited", name=common_name("*.bank.example"))
make("beyond-limit-dot", "limited", name=common_name(HOST + "."))
make("excluding", None, CA + [x509.NameConstraints(None, [x509.DNSName(HOST)])])
make("beyond-exclusion", "excluding", [names("*.bank.example", "192.0.2.1")])

make("address", "root", [names(address("192.0.2.1"), address("2001:db8::1"), "192.0.2.7", "*.0.2.9")])
make("wildcard", "root", [names("*.Bank.example.", "*.com", "w*.shop.example", "a.*.example")])
make("nul", "root", [names(HOST + "\0.evil.example")])
make("nul-cn", "root", name=common_name(HOST + "\0.evil.example"))
make("comma", "root", [names(x509.UniformResourceIdentifier("http://evil.example/,dns:" + HOST))])
make("cn-beside-dns", "root", [names("evil.example")], name=common_name(HOST))
make("two-cn", "root", [names(x509.RFC822Name("a@bank.example"))],
     name=x509.Name(list(common_name(HOST)) + list(common_name("second.example"))))
make("text-address", "root", [x509.UnrecognizedExtension(
    x509.ObjectIdentifier("2.5.29.17"), b"\x30\x19\x87\x09127.0.0.1\x87\x0cbank.example")])

make("rich", "root", name=x509.Name([
    x509.NameAttribute(NameOID.COUNTRY_NAME, "DE"),
    x509.NameAttribute(NameOID.STATE_OR_PROVINCE_NAME, "Bayern"),
    x509.NameAttribute(NameOID.ORGANIZATION_NAME, 'Smith, "Jones"'),
    x509.NameAttribute(NameOID.DOMAIN_COMPONENT, "example"),
    x509.NameAttribute(NameOID.COMMON_NAME, "Müller \U0001F600", _ASN1Type.BMPString),
]), extensions=[
    x509.BasicConstraints(False, None),
    x509.KeyUsage(True, False, False, False, True, False, False, False, True),
    x509.ExtendedKeyUsage([Use.SERVER_AUTH, Use.CLIENT_AUTH]),
    x509.SubjectKeyIdentifier(b"\x01\xab"),
    names("a.example", x509.RFC822Name("a@b.example"), address("127.0.0.1"), address("::1"),
          x509.UniformResourceIdentifier("http://a.example/"),
          x509.RegisteredID(x509.ObjectIdentifier("1.2.3.400")),
          x509.DirectoryName(common_name("inner")),
          x509.OtherName(x509.ObjectIdentifier("1.2.3"), b"\x0c\x03upn")),
])
