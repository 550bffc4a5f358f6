"""AS2 messages by RFC 4130 and RFC 5402."""
import uuid
from pathlib import Path

import layers
from entities import Entity, leaf, multipart

SIGNED_RECEIPT = ("signed-receipt-protocol=optional, pkcs7-signature; "
                  "signed-receipt-micalg=optional, ")


def document(content_type, content, name, encoding):
    more = [("Content-Disposition", f'attachment; filename="{name}"')] if name else []
    return leaf(content_type, content, encoding, more)


def payload_entity(options):
    if "entity" in options:
        return Entity.parse(Path(options["entity"]).read_bytes())
    encoding = options.get("encoding", "binary")
    parts = [document(options.get("type", "application/edi-x12"),
                      Path(options["payload"]).read_bytes(), options.get("name", "order.edi"),
                      encoding)]
    while path := options.get(f"attachment{len(parts)}"):
        name = options.get(f"name{len(parts)}", Path(path).name)
        parts.append(document("application/octet-stream", Path(path).read_bytes(), name, encoding))
    return parts[0] if len(parts) == 1 else multipart("multipart/related", parts)


def make(options):
    """Gives the request, and the MIC that its receipt must carry."""
    entity = payload_entity(options)
    steps = [step for step in options.get("layers", "").split(",") if step]
    asked = layers.DIGESTS[options.get("digest", "sha256")]
    asked = options.get("options", SIGNED_RECEIPT + asked)
    expected = layers.mic(bytes(entity) if steps else entity.content(),
                          layers.first_digest(asked) or "sha1")
    outer = "base64" if "base64" in options else "binary"
    digest, signer = options.get("digest", "sha256"), options.get("signer", "partner")
    for step in steps:
        if step.startswith("sign"):
            expected = layers.mic(bytes(entity), digest)
        if step == "sign":
            entity = layers.sign(entity, signer, digest, "pss" in options, "folded" in options,
                                 options.get("cms", "").split(),
                                 encoding=options.get("signature", "base64"))
        elif step == "sign-text":
            text = layers.as_text(entity)
            expected = layers.mic(text, digest)
            entity = layers.sign(entity, signer, digest, signed=text)
        elif step == "sign-inside":
            entity = layers.sign_inside(entity, signer, digest, "pss" in options, outer)
        elif step == "compress":
            entity = layers.compress(entity, outer)
        elif step == "encrypt":
            entity = layers.encrypt(entity, options.get("recipient", "us"),
                                    options.get("cipher", "aes256"), "oaep" in options, outer,
                                    options.get("content-key"))
        elif step == "tamper":
            at = entity.body.index(b"\r\n\r\n") + 4
            changed = bytes([entity.body[at] ^ 1])
            entity = Entity(entity.head, entity.body[:at] + changed + entity.body[at + 1:])
        else:
            raise ValueError("unknown layer " + step)
    head = Entity.of([
        ("AS2-Version", "1.2"),
        ("AS2-From", options.get("from", "partner")),
        ("AS2-To", options.get("to", "us")),
        ("Message-ID", options.get("id", f"<{uuid.uuid4()}@partner>") or None),
        ("Disposition-Notification-To", "as2@partner.invalid"),
        ("Disposition-Notification-Options", asked or None),
        ("Receipt-Delivery-Option", options.get("async")),
        ("Content-Length", len(entity.body)),
    ], b"").head
    return Entity(head + entity.head, entity.body), expected


def read(request, options):
    """Takes the layers off. Gives the innermost entity and what was seen on the way."""
    facts = {"id": request.get("Message-ID"), "from": request.get("AS2-From"),
             "to": request.get("AS2-To")}
    entity, raw, steps = request, request.content(), []
    while True:
        kind = entity.parameter("Content-Type", "smime-type")
        if entity.type() == "multipart/signed":
            raw, facts["digest"], pss = layers.verify(entity, options.get("sender", "us"))
            facts.update(mic=layers.mic(raw, facts["digest"]), pss=int(pss))
            steps.insert(0, "sign")
        elif kind == "enveloped-data":
            raw, facts["cipher"], oaep = layers.decrypt(entity, options.get("key", "partner"))
            facts["oaep"] = int(oaep)
            steps.insert(0, "encrypt")
        elif kind == "compressed-data":
            raw = layers.decompress(entity)
            steps.insert(0, "compress")
        else:
            break
        entity = Entity.parse(raw)
    asked = layers.first_digest(request.get("Disposition-Notification-Options"))
    facts.setdefault("mic", layers.mic(raw, asked or "sha1"))
    facts["text-mic"] = layers.mic(layers.as_text(raw), facts.get("digest", asked or "sha1"))
    facts["layers"] = ",".join(steps)
    return entity, facts


def store(entity, facts, folder):
    """Writes the documents as part0, part1, ... and adds their names and types to the facts."""
    parts = entity.parts() if entity.type() == "multipart/related" else [entity]
    facts["parts"] = len(parts)
    facts["type"] = entity.get("Content-Type")
    for number, part in enumerate(parts):
        Path(folder, f"part{number}").write_bytes(part.content())
        facts[f"name{number}"] = part.file_name()
        facts[f"type{number}"] = part.get("Content-Type")
