"""Receipts (RFC 4130, section 7): true ones, forged ones, and the check of the library's."""
import gzip
import uuid
import zlib
from pathlib import Path

import layers
import messages
from entities import Entity, leaf, multipart

AUTOMATIC = "automatic-action/MDN-sent-automatically; "


def report(facts, disposition, mic, text=b"Seen by the partner.\r\n"):
    fields = Entity.of([("Final-Recipient", "rfc822; " + facts["to"]),
                        ("Original-Message-ID", facts["id"]),
                        ("Disposition", AUTOMATIC + disposition),
                        ("Received-Content-MIC", mic or None)], b"")
    return multipart("multipart/report; report-type=disposition-notification",
                     [leaf("text/plain", text, "7bit"),
                      leaf("message/disposition-notification", fields.head, "7bit")])


def forge(way, signed, facts):
    """Puts an unsigned report of success beside a true signed receipt."""
    false = report(facts, "processed", facts["mic"])
    kind = signed.get("Content-Type").rsplit(";", 1)[0]
    true_parts = signed.raw_parts()
    if way == "before":
        return multipart(kind, [false, *true_parts])
    if way == "after":
        return multipart(kind, [*true_parts, false])
    if way == "preamble":
        return Entity(signed.head, bytes(false) + signed.body)
    if way == "wrapped":
        wrapped = multipart("multipart/report", [*false.raw_parts(), signed])
        return Entity(wrapped.head + b"X-Note: multipart/signed\r\n", wrapped.body)
    raise ValueError("unknown forgery " + way)


def make(request, facts, options):
    facts = {**facts, "id": options.get("id", facts["id"])}
    is_text = "text" in options
    disposition = options.get("disposition", "processed")
    if is_text:
        entity = report(facts, disposition, facts["text-mic"], b"Seen by\nthe partner.\n")
    else:
        entity = report(facts, disposition, options.get("mic", facts.get("mic")))
    asked = request.get("Disposition-Notification-Options").lower()
    signer = options.get("signer", "partner" if "pkcs7-signature" in asked else "")
    if "compress" in options:
        entity = layers.compress(entity, "binary")
    if signer:
        entity = layers.sign(entity, signer, layers.first_digest(asked) or "sha256",
                             "pss" in options,
                             signed=layers.as_text(entity) if is_text else None)
    if "forge" in options:
        entity = forge(options["forge"], entity, facts)
    coding = options.get("coding")
    body = {None: bytes, "gzip": gzip.compress, "deflate": zlib.compress}[coding](entity.body)
    fields = [("AS2-Version", "1.2"), ("AS2-From", facts["to"]), ("AS2-To", facts["from"]),
              ("Message-ID", f"<{uuid.uuid4()}@partner>"), *entity.fields(),
              ("Content-Encoding", coding), ("Content-Length", len(body))]
    return Entity.of([(n.lower() if "lower" in options else n, v) for n, v in fields], body)


def check(receipt, options):
    facts = {"from": receipt.get("AS2-From"), "to": receipt.get("AS2-To"), "signed": 0}
    if receipt.type() == "multipart/signed":
        signed, facts["digest"], pss = layers.verify(receipt, options.get("signer", "us"))
        facts.update(signed=1, pss=int(pss))
        receipt = Entity.parse(signed)
    if receipt.type() != "multipart/report":
        raise ValueError("no report: " + receipt.type())
    text, notification = receipt.parts()
    if (text.type(), notification.type()) != ("text/plain", "message/disposition-notification"):
        raise ValueError("not the parts of a report")
    fields = Entity(notification.content(), b"")
    facts.update(id=fields.get("Original-Message-ID"), mic=fields.get("Received-Content-MIC"),
                 disposition=fields.get("Disposition").removeprefix(AUTOMATIC))
    return facts


def receive(request, options, folder):
    """Leaves the documents and the receipt in the folder. Gives the facts and the receipt."""
    try:
        entity, facts = messages.read(request, options)
        messages.store(entity, facts, folder)
    except (ValueError, IndexError, AttributeError) as error:
        facts = {"id": request.get("Message-ID"), "from": request.get("AS2-From"),
                 "to": request.get("AS2-To"), "error": repr(error)}
        options = {"disposition": "processed/error: unexpected-processing-error"}
    receipt = make(request, facts, options)
    Path(folder, "receipt").write_bytes(bytes(receipt))
    return facts, receipt
