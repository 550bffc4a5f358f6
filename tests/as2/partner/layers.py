"""The layers of S/MIME. OpenSSL signs and encrypts; it is built without compression."""
import base64
import hashlib
import os
import re
import subprocess
import tempfile
import zlib

from entities import leaf, multipart

KEYS = os.path.join(os.path.dirname(os.path.abspath(__file__)), "../../data/as2/keys")
DIGESTS = {"md5": "md5", "sha1": "sha1", "sha224": "sha-224", "sha256": "sha-256",
           "sha384": "sha-384", "sha512": "sha-512"}
PKCS1 = bytes.fromhex("06092a864886f70d0101")
OAEP, PSS = PKCS1 + b"\x07", PKCS1 + b"\x0a"
DATA = bytes.fromhex("06092a864886f70d010701")
COMPRESSED_DATA = bytes.fromhex("060b2a864886f70d0109100109")
ZLIB = bytes.fromhex("060b2a864886f70d0109100308")


def key_file(name, extension):
    return name if "/" in name else f"{KEYS}/{name}.{extension}"


def cms(arguments, data):
    done = subprocess.run(["openssl", "cms", "-binary", *arguments], input=data,
                          capture_output=True)
    if done.returncode != 0:
        raise ValueError(f"openssl cms {arguments[0]}: {done.stderr.decode()}")
    return done.stdout


def mic(data, digest):
    text = base64.b64encode(hashlib.new(digest, data).digest()).decode()
    return f"{text}, {DIGESTS[digest]}"


def as_text(data):
    """The form that partners sign who write their system's line ends only when they send."""
    return re.sub(rb"(?<!\r)\n", b"\r\n", bytes(data))


def first_digest(text):
    """The first digest that a text such as the options of a receipt names, or None."""
    names = re.findall(r"md5|sha(?:1|224|256|384|512)", text.lower().replace("sha-", "sha"))
    return names[0] if names else None


def pkcs7_mime(kind, der, encoding):
    return leaf(f'application/pkcs7-mime; smime-type={kind}; name="smime.p7m"', der, encoding)


def signature(entity, signer, digest, pss, more=()):
    arguments = ["-sign", "-outform", "DER", "-md", digest, "-signer", key_file(signer, "pem")]
    if pss:
        arguments += ["-keyopt", "rsa_padding_mode:pss", "-keyopt", "rsa_pss_saltlen:digest"]
    return cms([*arguments, *more], bytes(entity))


def sign(entity, signer, digest, pss=False, folded=False, more=(), signed=None,
         encoding="base64"):
    part = leaf('application/pkcs7-signature; name="smime.p7s"',
                signature(signed or entity, signer, digest, pss, more), encoding)
    kind = f'multipart/signed; protocol="application/pkcs7-signature"; micalg={DIGESTS[digest]}'
    return multipart(kind, [entity, part], folded)


def sign_inside(entity, signer, digest, pss, encoding):
    der = signature(entity, signer, digest, pss, ["-nodetach"])
    return pkcs7_mime("signed-data", der, encoding)


def verify(entity, signer):
    """Gives the signed bytes, the digest's name and whether it is PSS. Only `signer` passes."""
    signed, _ = entity.raw_parts()
    der = entity.parts()[1].content()
    with tempfile.NamedTemporaryFile() as content:
        content.write(signed)
        content.flush()
        cms(["-verify", "-inform", "DER", "-content", content.name, "-noverify", "-nointern",
             "-certfile", key_file(signer, "crt")], der)
    printed = cms(["-cmsout", "-print", "-inform", "DER"], der).decode(errors="replace")
    digest = first_digest(printed.split("digestAlgorithms:")[1])
    if digest != first_digest(entity.parameter("Content-Type", "micalg")):
        raise ValueError("micalg is not the digest of the signature")
    return signed, digest, PSS in der


def encrypt(entity, recipients, cipher, oaep, encoding, content_key=None):
    arguments = ["-encrypt", "-outform", "DER", "-" + cipher]
    for recipient in recipients.split(","):
        arguments += ["-recip", key_file(recipient, "crt")]
    if oaep:
        arguments += ["-keyopt", "rsa_padding_mode:oaep", "-keyopt", "rsa_oaep_md:sha256"]
    der = cms(arguments, bytes(entity))
    if content_key:
        der = with_content_key(der, bytes(entity), key_file(recipient, "crt"), content_key)
    return pkcs7_mime("enveloped-data", der, encoding)


def with_content_key(der, data, certificate, key):
    """The same envelope with a key of AES-256 that others have as well."""
    def openssl(arguments, data):
        return subprocess.run(["openssl", *arguments], input=data, capture_output=True,
                              check=True).stdout
    encrypted_key = re.compile(re.escape(b"\x04\x82\x01\x00") + b".{256}", re.DOTALL)
    der = encrypted_key.sub(lambda _: element(4, openssl(
        ["pkeyutl", "-encrypt", "-certin", "-inkey", certificate], bytes.fromhex(key))), der)
    size = 16 * (len(data) // 16 + 1)
    start = len(der) - len(element(0x80, bytes(size)))
    return der[:-size] + openssl(
        ["enc", "-aes-256-cbc", "-K", key, "-iv", der[start - 16:start].hex()], data)


def decrypt(entity, key):
    """Gives the bytes inside, the cipher's name and whether it is OAEP."""
    der = entity.content()
    printed = cms(["-cmsout", "-print", "-inform", "DER"], der).decode(errors="replace")
    cipher = re.search(r"contentEncryptionAlgorithm:\s+algorithm: (\S+)", printed).group(1)
    inside = cms(["-decrypt", "-inform", "DER", "-recip", key_file(key, "pem")], der)
    return inside, cipher, OAEP in der[:1000]


def element(tag, content):
    size = len(content)
    length = size.to_bytes((size.bit_length() + 7) // 8, "big")
    return bytes([tag]) + (bytes([size]) if size < 128 else
                           bytes([0x80 | len(length)]) + length) + content


def compress(entity, encoding):
    """CompressedData of RFC 3274."""
    content = element(0x30, DATA + element(0xA0, element(4, zlib.compress(bytes(entity)))))
    inside = element(0x30, element(2, b"\0") + element(0x30, ZLIB) + content)
    der = element(0x30, COMPRESSED_DATA + element(0xA0, inside))
    return pkcs7_mime("compressed-data", der, encoding)


def decompress(entity):
    """Joins all primitive OCTET STRINGs: CompressedData has no others than its content."""
    ber, at, pieces = entity.content(), 0, []
    if COMPRESSED_DATA not in ber[:32] or ZLIB not in ber[:64]:
        raise ValueError("not CompressedData")
    while at < len(ber):
        tag, size = ber[at], ber[at + 1]
        at += 2
        if size >= 0x80:
            count = size - 0x80
            size = int.from_bytes(ber[at:at + count], "big")
            at += count
        if tag == 4:
            pieces.append(ber[at:at + size])
        if not tag & 0x20:
            at += size
    return zlib.decompress(b"".join(pieces))
