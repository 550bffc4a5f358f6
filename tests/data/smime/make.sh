#!/bin/sh
# Makes the keys of the S/MIME tests: NAME.pem holds a key and its certificate. The messages here
# were made with them (Messages.java), so new keys need new messages.
set -eu
cd "$(dirname "$0")"

issue() {  # name, serial number, further options
    name=$1 serial=$2
    shift 2
    openssl req -x509 -nodes -days 36500 -set_serial "$serial" -keyout key -out certificate "$@"
    cat key certificate > "$name.pem"
    rm key certificate
}

issue root 1000 -newkey rsa:2048 -subj /CN=Root
issue alice 1 -newkey rsa:2048 -subj /CN=Alice -CA root.pem
issue bob 130 -newkey rsa:2048 -subj /CN=Bob -CA root.pem
issue curve 3 -newkey ec -pkeyopt ec_paramgen_curve:P-256 -subj /CN=Curve -CA root.pem
# Alice's serial number: under the name of her issuer, and under another.
issue forger 1 -newkey rsa:2048 -subj /CN=Root
issue other 1 -newkey rsa:2048 -subj /CN=Other
issue plain 4 -newkey rsa:1024 -subj /CN=Plain -addext subjectKeyIdentifier=none \
    -addext authorityKeyIdentifier=none
openssl dsaparam -out parameters 1024
issue dsa 5 -newkey dsa:parameters -subj /CN=Dsa
rm parameters

# Seeds for the fuzz targets.
order() {
    printf 'Content-Type: application/edi-x12\r\n\r\nST*850*0001~SE*2*0001~' | openssl cms -binary "$@"
}
order -sign -signer alice.pem -crlfeol > multipart.eml
order -sign -signer curve.pem -keyid -nocerts -noattr > multipart-curve.eml
order -sign -signer alice.pem -nodetach -nocerts -stream -outform DER > streamed.ber
order -encrypt -des3 -outform PEM bob.pem > enveloped.txt

# A signature with the longest key, which takes a minute to make.
openssl genpkey -algorithm RSA -pkeyopt rsa_keygen_bits:16384 -pkeyopt rsa_keygen_primes:5 -out key
openssl req -x509 -days 36500 -set_serial 6 -key key -subj /CN=Long -out certificate
order -sign -signer certificate -inkey key -outform DER > long-key.der
rm key certificate
