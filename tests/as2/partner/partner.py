"""An AS2 partner that shares no code with the library: partner.py COMMAND [NAME[=VALUE]]...

A request or receipt is its header lines, an empty line and its body. Commands read one from their
input, write one to their output, and tell facts as NAME=VALUE lines on their error output. A key
is named as in tests/data/as2/keys, or by the path of a PEM file. Defaults stand in brackets.

make     makes a request. Facts: id, mic.
           payload=FILE, or entity=FILE with headers of its own; type [application/edi-x12],
           name [order.edi], encoding [binary], attachment1=FILE, name1, attachment2...
           layers, innermost first: sign, sign-text (over CR LF for its bare LFs), sign-inside,
             compress, encrypt, and tamper, which changes a signed byte. signer [partner],
             digest [sha256], pss, recipient [us], cipher [aes256], oaep, base64, folded,
             signature=binary, cms=more words for the `openssl cms` that signs; content-key=HEX in
             place of a new one for each message
           from [partner], to [us], id, async=URL, options [a receipt signed with the digest]
receive  takes a request apart into part0, part1... of the working folder, and makes its receipt.
         Facts: id, from, to, layers, mic, text-mic, digest, pss, cipher, oaep, type, parts, name0,
         type0..., or error.
           sender [us], key [partner]
           For the receipt: signer [partner if it is to be signed; empty: nobody], pss, compress,
             id, mic, disposition [processed], coding=gzip or deflate, lower (header names), text
             (has bare LFs, and is signed with CR LF, as is the MIC that it repeats), and
             forge=before, after, preamble or wrapped: an unsigned "processed" beside the true one
check    verifies a receipt. Facts: signed, digest, pss, from, to, id, mic, disposition.
           signer [us]
post     posts a request to url=URL and gives the reply. Facts: status.
serve    receives at port=PORT, with tls=FILE over TLS. Post n leaves request, receipt, facts and
         its parts in the folder n. A URL's query has the options of `receive`, and status=CODE,
         location=URL, keep (only store it) and cut=N (hang up after N bytes). HEAD tells how much
         of an Etag has come. More facts: path, received, offset, and client, whose certificate it
           was shown over TLS.
"""
import sys

import messages
import receipts
from entities import Entity, write_facts


def given():
    return Entity.parse(sys.stdin.buffer.read())


def make(options):
    request, mic = messages.make(options)
    return {"id": request.get("Message-ID"), "mic": mic}, request


def serve(options):
    import server  # here and below: HTTP takes longer to import than most commands to run
    server.serve(options)


def post(options):
    import http.client
    import urllib.parse
    url, request = urllib.parse.urlsplit(options["url"]), given()
    connection = http.client.HTTPConnection(url.netloc)
    connection.request("POST", url.path or "/", request.body, dict(request.fields()))
    reply = connection.getresponse()
    return {"status": reply.status}, Entity.of(reply.getheaders(), reply.read())


COMMANDS = {
    "make": make,
    "receive": lambda options: receipts.receive(given(), options, "."),
    "check": lambda options: (receipts.check(given(), options), b""),
    "post": post,
    "serve": serve,
}

if __name__ == "__main__":
    facts, output = COMMANDS[sys.argv[1]](dict(word.partition("=")[::2] for word in sys.argv[2:]))
    sys.stdout.buffer.write(bytes(output))
    sys.stderr.buffer.write(write_facts(facts))
