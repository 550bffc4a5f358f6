#!/usr/bin/env bash
# Makes the keys and certificates of this folder. NAME.pem holds a key and its certificate for
# "localhost", issued by root.pem; "chained" comes from an intermediate, which follows it.
set -euo pipefail
cd "$(dirname "$0")"
export OPENSSL_CONF=/dev/null
work=$(mktemp -d)
trap 'rm -rf "$work"' EXIT

# issue NAME ISSUER SUBJECT DAYS EXTENSION KEY-OPTIONS...
issue() {
    local name=$1 issuer=$2 subject=$3 days=$4 extension=$5
    shift 5
    openssl genpkey -quiet "$@" -out "$work/$name.key"
    local signer=(-CA "$work/$issuer.crt" -CAkey "$work/$issuer.key")
    [[ $issuer == "$name" ]] && signer=(-key "$work/$name.key")
    openssl req -new -key "$work/$name.key" -subj "$subject" |
        openssl x509 -req "${signer[@]}" -days "$days" -extfile <(echo "$extension") \
            ${digest:+"-$digest"} -out "$work/$name.crt" 2>/dev/null
}
leaf() {
    local name=$1 issuer=$2 days=$3
    shift 3
    issue "$name" "$issuer" "/O=$name/CN=localhost" "$days" subjectAltName=DNS:localhost "$@"
    cat "$work/$name.key" "$work/$name.crt" >"$name.pem"
}

rsa=(-algorithm RSA -pkeyopt rsa_keygen_bits:2048)
issue root root "/CN=Test Root" 36500 basicConstraints=critical,CA:true "${rsa[@]}"
issue middle root "/CN=Test Intermediate" 36500 basicConstraints=critical,CA:true "${rsa[@]}"
cp "$work/root.crt" root.pem

leaf rsa root 36500 "${rsa[@]}"
leaf expired root -1 "${rsa[@]}"
leaf untrusted untrusted 36500 "${rsa[@]}"
leaf chained middle 36500 "${rsa[@]}"
cat "$work/middle.crt" >>chained.pem
for bits in 256 384 521; do
    leaf "p$bits" root 36500 -algorithm EC -pkeyopt "ec_paramgen_curve:P-$bits"
done
leaf ed25519 root 36500 -algorithm ED25519
leaf ed448 root 36500 -algorithm ED448
openssl genpkey -quiet -genparam -algorithm DSA -pkeyopt dsa_paramgen_bits:2048 -out "$work/dsa.parameters"
leaf dsa root 36500 -paramfile "$work/dsa.parameters"

# Unfit twice each: a small key, for clients only; SHA-1, from an issuer that is no CA.
issue small small /O=small/CN=localhost 36500 extendedKeyUsage=clientAuth \
    -algorithm RSA -pkeyopt rsa_keygen_bits:1024
cat "$work/small.key" "$work/small.crt" >small.pem
digest=sha1 leaf sha1 rsa 36500 -algorithm EC -pkeyopt ec_paramgen_curve:P-256
