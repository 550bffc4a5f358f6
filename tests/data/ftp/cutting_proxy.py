"""A SOCKS 5 proxy that ends data connections early, and in order, while the server sends to the end.

usage: cutting_proxy.py PORT CONTROL_PORT LIMIT
"""
import socket, struct, sys, threading

CONTROL_PORT, LIMIT = int(sys.argv[2]), int(sys.argv[3])


def copy(source, target):
    try:
        while block := source.recv(1 << 16):
            target.sendall(block)
        target.shutdown(socket.SHUT_WR)
    except OSError:
        pass


def copy_start(server, client):
    """TLS is cut between two records, where nothing in it tells of the loss."""
    stream, sent = server.makefile("rb"), 0
    is_tls = stream.peek(1)[:1] == b"\x16"
    while sent < LIMIT:
        head = stream.read(5 if is_tls else 1000)
        if not head:
            break
        block = head + stream.read(struct.unpack(">H", head[3:])[0]) if is_tls else head
        client.sendall(block)
        sent += len(block)
    client.shutdown(socket.SHUT_WR)
    while stream.read(1 << 16):
        pass


def serve(client):
    with client:
        client.recv(3)
        client.sendall(b"\x05\x00")
        address = client.recv(10)
        port = struct.unpack(">H", address[-2:])[0]
        with socket.create_connection(("127.0.0.1", port)) as server:
            client.sendall(b"\x05\x00" + address[2:])
            sender = threading.Thread(target=copy, args=(client, server), daemon=True)
            sender.start()
            try:
                (copy if port == CONTROL_PORT else copy_start)(server, client)
            except OSError:
                pass


listener = socket.create_server(("127.0.0.1", int(sys.argv[1])))
while True:
    threading.Thread(target=serve, args=(listener.accept()[0],), daemon=True).start()
