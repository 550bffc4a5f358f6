"""Writes hpack.txt with python3-hpack: the header blocks of one connection, in their order.

A line is "limit BYTES", or a block and then its fields as name:value, all in hexadecimal.
"""
import hpack

encoder = hpack.Encoder()
with open("hpack.txt", "w") as out:

    def block(fields):
        words = [encoder.encode(fields).hex()] + [n.hex() + ":" + v.hex() for n, v in fields]
        print(*words, file=out)

    def limit(size):
        encoder.header_table_size = size
        print("limit", size, file=out)

    usual = [(b":method", b"GET"), (b":path", b"/"), (b"content-type", b"text/plain")]
    block(usual + [(b"x-all", bytes(range(256)))])
    # Enough to fill the table, with a look back at what has just been evicted and what has not.
    for n in range(12):
        fields = [(b"x-%d" % (k % 9), b"%d" % (k % 9) * 600) for k in (n, n + 3, n + 4)]
        block(usual + fields[: 1 if n < 10 else 3])
    limit(100)
    block(usual + [(b"x-large", b"1" * 80)])
    block(usual)
    limit(0)
    limit(200)
    block(usual + usual)
