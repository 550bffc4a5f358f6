/*
 * Plays the server in login tests by calling GSS-API directly. Accept feeds the client's tokens
 * into one security context that lasts as long as the object, and records either the client's name
 * or the reason for a refusal. Wrap, Unwrap and Verify then work on that same context and need the
 * login to be complete. Buffers that the library allocates are copied into strings and released at
 * once.
 */
#include "auth/GssAcceptor.h"

#include "auth/AuthText.h"

namespace {

// Borrows the bytes, so they must outlive the call, and the result must not go to Take, which
// would free them. The cast is there because the buffer type has no const.
gss_buffer_desc AsBuffer(std::string_view bytes) {
    return {bytes.size(), const_cast<char*>(bytes.data())};
}

std::string Take(gss_buffer_desc& buffer) {
    std::string bytes(std::string_view(static_cast<const char*>(buffer.value), buffer.length));
    OM_uint32 minor;
    gss_release_buffer(&minor, &buffer);
    return bytes;
}

}  // namespace

GssAcceptor::GssAcceptor(std::string_view service) {
    // The length of 10 given below leaves out the zero that ends the literal.
    static char ntlm[] = "\x2B\x06\x01\x04\x01\x82\x37\x02\x02\x0A";
    gss_OID_desc mechanism{10, ntlm};
    gss_OID_set_desc mechanisms{1, &mechanism};
    gss_buffer_desc text = AsBuffer(service);
    gss_name_t name = GSS_C_NO_NAME;
    OM_uint32 minor;
    EXPECT_EQ(gss_import_name(&minor, &text, GSS_C_NT_HOSTBASED_SERVICE, &name), 0u);
    EXPECT_EQ(gss_acquire_cred(&minor, name, GSS_C_INDEFINITE, &mechanisms, GSS_C_ACCEPT,
                               &credentials_, nullptr, nullptr),
              0u);
    gss_release_name(&minor, &name);
}

GssAcceptor::~GssAcceptor() {
    OM_uint32 minor;
    gss_release_cred(&minor, &credentials_);
    gss_delete_sec_context(&minor, &context_, nullptr);
}

std::string GssAcceptor::Accept(std::string_view token, std::string_view channelBindings) {
    gss_channel_bindings_struct bindings{};
    bindings.application_data = AsBuffer(channelBindings);
    gss_buffer_desc input = AsBuffer(token), output{}, text{};
    gss_name_t client = GSS_C_NO_NAME;
    OM_uint32 minor, ignored, position = 0;
    // The first call creates context_ and later calls continue it. The status in minor is kept
    // apart from ignored because the text of a refusal is looked up from it.
    const OM_uint32 major = gss_accept_sec_context(
        &minor, &context_, credentials_, &input, channelBindings.empty() ? nullptr : &bindings,
        &client, nullptr, &output, &flags_, nullptr, nullptr);
    refusal_.clear();
    if (major == GSS_S_COMPLETE) {
        gss_display_name(&ignored, client, &text, nullptr);
        // Going through c_str() cuts the name at its first zero byte, should the reported length
        // include one.
        client_ = Take(text).c_str();
    } else if (major != GSS_S_CONTINUE_NEEDED) {
        gss_display_status(&ignored, minor, GSS_C_MECH_CODE, GSS_C_NO_OID, &position, &text);
        refusal_ = FormatText("0x%x ", major) + Take(text);
    }
    gss_release_name(&ignored, &client);
    // A token may come with a refusal too, so the output is handed back in either case.
    return Take(output);
}

std::string GssAcceptor::Wrap(std::string_view data, bool encrypt) {
    gss_buffer_desc input = AsBuffer(data), output{};
    OM_uint32 minor;
    EXPECT_EQ(gss_wrap(&minor, context_, encrypt, 0, &input, nullptr, &output), 0u);
    return Take(output);
}

std::string GssAcceptor::Unwrap(std::string_view token, bool& wasEncrypted) {
    gss_buffer_desc input = AsBuffer(token), output{};
    OM_uint32 minor;
    int encrypted = 0;
    EXPECT_EQ(gss_unwrap(&minor, context_, &input, &output, &encrypted, nullptr), 0u);
    wasEncrypted = encrypted != 0;
    return Take(output);
}

// Returns the verdict instead of expecting success, so a caller can also test a signature that
// must fail.
bool GssAcceptor::Verify(std::string_view data, std::string_view signature) {
    gss_buffer_desc input = AsBuffer(data), token = AsBuffer(signature);
    OM_uint32 minor;
    return gss_verify_mic(&minor, context_, &input, &token, nullptr) == GSS_S_COMPLETE;
}

std::string Base64(std::string_view bytes) {
    ByteString text;
    EXPECT_EQ(EncodeBase64Line({bytes}, text), 0);
    return std::string(text.View());
}

std::string FromBase64(std::string_view text) {
    ByteString bytes;
    EXPECT_EQ(DecodeBase64Line(text, bytes), 0);
    return std::string(bytes.View());
}
