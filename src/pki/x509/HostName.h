// Whether a certificate is one for a host (RFC 6125), by its parsed names.
//
// Case and a final dot don't count. "*" counts only as the whole first label, with two or more
// behind it, and stands for one label. An address matches an iPAddress, or a name letter for
// letter.
#pragma once

#include "pki/x509/X509Certificate.h"

// Only where there is no dNSName does the first common name count.
//
// The chain engine holds the certificate's names against the name constraints of the issuers. Given
// these, a name counts only in a form that it understands, and no wildcard covers a host that they
// exclude.
bool MatchHostName(const X509Certificate& certificate, std::string_view host,
                   std::span<const std::string> nameConstraints = {});
