#!/bin/sh
# Makes the keys of the AS2 tests. NAME.crt is a certificate, NAME.pem the same with its key.
#   us, second   ours
#   partner      the partner's; issued by authority
#   stranger     nobody's that we know
#   twin         a stranger's, with the partner's subject, issuer name and serial number
set -eu
cd "$(dirname "$0")"

# make NAME SUBJECT SERIAL [ISSUER]
make() {
    openssl req -x509 -newkey rsa:2048 -nodes -days 36500 -subj "/CN=$2" -set_serial "$3" \
        ${4:+-CA "$4.crt" -CAkey "$4.pem" -addext basicConstraints=CA:FALSE} \
        -keyout "$1.pem" -out "$1.crt" 2>/dev/null
    cat "$1.crt" >>"$1.pem"
    chmod 644 "$1.pem"
}

make us us 4097
make second second 4098
make stranger stranger 4099
make authority authority 1
make false authority 1
make partner partner 4100 authority
make twin partner 4100 false
rm false.crt false.pem authority.pem
