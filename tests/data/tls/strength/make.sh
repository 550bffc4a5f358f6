#!/usr/bin/env bash
# Makes chains that are weak in one place. NAME.pem holds a key, its certificate for "localhost" and
# the issuers without the root, which is NAME-root.pem.
set -euo pipefail
cd "$(dirname "$0")"
export OPENSSL_CONF=/dev/null
work=$(mktemp -d)
trap 'rm -rf "$work"' EXIT
ca=basicConstraints=critical,CA:true

# certify FILE ISSUER KEY-OPTION DIGEST EXTENSION [NAME]
certify() {
    openssl genpkey -quiet -algorithm "${3%% *}" -pkeyopt "${3##* }" -out "$work/$1.key"
    local signer=(-CA "$work/$2.crt" -CAkey "$work/$2.key")
    [[ $1 == "$2" ]] && signer=(-key "$work/$1.key")
    openssl req -new -key "$work/$1.key" -subj "/CN=${6:-$1 $chain}" |
        openssl x509 -req "${signer[@]}" -days 36500 "-$4" -extfile <(echo "$5") \
            -out "$work/$1.crt" 2>/dev/null
}

# chain NAME ROOT MIDDLE LEAF, each a kind of key and a digest
chain() {
    chain=$1
    certify root root "${2% *}" "${2##* }" "$ca"
    certify middle root "${3% *}" "${3##* }" "$ca"
    certify leaf middle "${4% *}" "${4##* }" subjectAltName=DNS:localhost localhost
    cat "$work"/{leaf.key,leaf.crt,middle.crt} >"$1.pem"
    cp "$work/root.crt" "$1-root.pem"
}

rsa() { echo "RSA rsa_keygen_bits:$1 $2"; }
good=$(rsa 2048 sha256)
chain good "$good" "$good" "$good"
chain small-key "$good" "$good" "$(rsa 512 sha256)"
chain small-issuer "$good" "$(rsa 512 sha256)" "$good"
chain small-root "$(rsa 1024 sha256)" "$good" "$good"
chain sha1-leaf "$good" "$good" "$(rsa 2048 sha1)"
chain sha1-issuer "$good" "$(rsa 2048 sha1)" "$good"
chain sha1-root "$(rsa 2048 sha1)" "$good" "$good"
