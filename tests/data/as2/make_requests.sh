#!/bin/sh
# Makes the seeds of the fuzz target for requests, with the partner of the tests.
set -eu
cd "$(dirname "$0")/requests"

make() {
    name=$1
    shift
    printf 'ST*850*0001~\r\nSE*2*0001~\r\n' |
        python3 -B ../../../as2/partner/partner.py make payload=/dev/stdin "$@" >"$name" 2>/dev/null
}

make plain encoding=quoted-printable
make attachments encoding=base64 attachment1=/dev/null name1=../a.pdf attachment2=/dev/null
make signed layers=sign folded
make signed-inside layers=sign-inside base64
make compressed layers=compress
make everything layers=compress,sign,encrypt pss oaep
{ printf 'Etag: <e>\r\nContent-Range: bytes 0-9/10\r\n'; cat attachments; } >restart
printf '%s\r\n' 'Content-Type: multipart/related; boundary=b;' \
    ' type="application/ediint-cert-exchange+xml"' '' --b \
    'Content-Type: application/ediint-cert-exchange+xml' '' \
    '<EDIINTCertificateExchangeResponse requestId="1"><TrustResponse>' \
    '<CertStatus>Accepted</CertStatus></TrustResponse></EDIINTCertificateExchangeResponse>' \
    --b-- >exchange
