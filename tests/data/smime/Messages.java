// Writes the messages of a second implementation, and reads ours. From this folder, with bcprov,
// bcpkix and bcutil (libbcpkix-java) on the class path:
//     java Messages.java                 writes *.der
//     java Messages.java FILE            prints what is inside FILE, through all layers
import java.io.*;
import java.nio.file.*;
import java.security.*;
import java.security.cert.*;
import java.security.spec.MGF1ParameterSpec;
import java.util.*;
import javax.crypto.spec.*;
import org.bouncycastle.asn1.*;
import org.bouncycastle.asn1.cms.*;
import org.bouncycastle.asn1.pkcs.PKCSObjectIdentifiers;
import org.bouncycastle.asn1.pkcs.PrivateKeyInfo;
import org.bouncycastle.asn1.x500.X500Name;
import org.bouncycastle.asn1.x509.AlgorithmIdentifier;
import org.bouncycastle.asn1.x9.X9ObjectIdentifiers;
import org.bouncycastle.cert.*;
import org.bouncycastle.cert.jcajce.*;
import org.bouncycastle.cms.*;
import org.bouncycastle.cms.jcajce.*;
import org.bouncycastle.jce.provider.BouncyCastleProvider;
import org.bouncycastle.openssl.PEMParser;
import org.bouncycastle.openssl.jcajce.JcaPEMKeyConverter;
import org.bouncycastle.operator.jcajce.*;

public class Messages {
    record Party(PrivateKey key, X509Certificate certificate) {}

    static Party party(String name) throws Exception {
        var pem = new PEMParser(new FileReader(name + ".pem"));
        return new Party(
            new JcaPEMKeyConverter().getPrivateKey((PrivateKeyInfo) pem.readObject()),
            new JcaX509CertificateConverter().getCertificate((X509CertificateHolder) pem.readObject()));
    }

    static byte[] entity(String smimeType, byte[] body) throws Exception {
        var out = new ByteArrayOutputStream();
        out.write(("Content-Type: application/pkcs7-mime; smime-type=" + smimeType + "\r\n\r\n").getBytes());
        out.write(body);
        return out.toByteArray();
    }

    static byte[] compress(byte[] content) throws Exception {
        return new CMSCompressedDataGenerator()
            .generate(new CMSProcessableByteArray(content), new ZlibCompressor()).getEncoded();
    }

    // With a revocation list beside the certificate.
    static byte[] sign(byte[] content, String algorithm, Party signer, boolean attributes) throws Exception {
        var generator = new CMSSignedDataGenerator();
        generator.addSignerInfoGenerator(new JcaSimpleSignerInfoGeneratorBuilder().setProvider("BC")
            .setDirectSignature(!attributes).build(algorithm, signer.key, signer.certificate));
        generator.addCertificate(new JcaX509CertificateHolder(signer.certificate));
        generator.addCRL(new X509v2CRLBuilder(new X500Name("CN=Root"), new Date())
            .build(new JcaContentSignerBuilder("SHA256withRSA").build(party("root").key)));
        return generator.generate(new CMSProcessableByteArray(content), true).getEncoded();
    }

    static byte[] encrypt(byte[] content) throws Exception {
        var oaep = new JcaAlgorithmParametersConverter().getAlgorithmIdentifier(
            PKCSObjectIdentifiers.id_RSAES_OAEP,
            new OAEPParameterSpec("SHA-256", "MGF1", MGF1ParameterSpec.SHA256, PSource.PSpecified.DEFAULT));
        var generator = new CMSEnvelopedDataGenerator();
        generator.addRecipientInfoGenerator(
            new JceKeyTransRecipientInfoGenerator(party("bob").certificate, oaep).setProvider("BC"));
        return generator.generate(new CMSProcessableByteArray(content),
            new JceCMSContentEncryptorBuilder(CMSAlgorithm.AES256_CBC).build()).getEncoded();
    }

    // ECDSA over the hash of the digest, as the two bare numbers, under the name of the key.
    static byte[] signDoubled(byte[] content) throws Exception {
        Party signer = party("curve");
        var ecdsa = Signature.getInstance("SHA256withPLAIN-ECDSA", "BC");
        ecdsa.initSign(signer.key);
        ecdsa.update(MessageDigest.getInstance("SHA-256").digest(content));
        var data = SignedData.getInstance(
            ContentInfo.getInstance(sign(content, "SHA256withECDSA", signer, false)).getContent());
        var old = SignerInfo.getInstance(data.getSignerInfos().getObjectAt(0));
        var info = new SignerInfo(old.getSID(), old.getDigestAlgorithm(), (ASN1Set) null,
            new AlgorithmIdentifier(X9ObjectIdentifiers.id_ecPublicKey, DERNull.INSTANCE),
            new DEROctetString(ecdsa.sign()), (ASN1Set) null);
        return new ContentInfo(CMSObjectIdentifiers.signedData, new SignedData(data.getDigestAlgorithms(),
            data.getEncapContentInfo(), data.getCertificates(), null, new DERSet(info))).getEncoded("DER");
    }

    static void read(byte[] entity) throws Exception {
        String text = new String(entity, "ISO-8859-1");
        int end = text.indexOf("\r\n\r\n");
        String headers = text.substring(0, end);
        byte[] body = Arrays.copyOfRange(entity, end + 4, entity.length);
        if (headers.contains("enveloped-data")) {
            read(new CMSEnvelopedData(body).getRecipientInfos().iterator().next()
                .getContent(new JceKeyTransEnvelopedRecipient(party("bob").key).setProvider("BC")));
        } else if (headers.contains("compressed-data")) {
            read(new CMSCompressedData(body).getContent(new ZlibExpanderProvider()));
        } else if (headers.contains("signed-data")) {
            var data = new CMSSignedData(body);
            for (SignerInformation signer : data.getSignerInfos()) {
                var certificate = (X509CertificateHolder)
                    data.getCertificates().getMatches(signer.getSID()).iterator().next();
                System.out.println("verified: " + signer.verify(
                    new JcaSimpleSignerInfoVerifierBuilder().setProvider("BC").build(certificate)));
            }
            read((byte[]) data.getSignedContent().getContent());
        } else {
            System.out.println(text);
        }
    }

    public static void main(String[] arguments) throws Exception {
        Security.addProvider(new BouncyCastleProvider());
        if (arguments.length > 0) {
            read(Files.readAllBytes(Path.of(arguments[0])));
            return;
        }
        byte[] order = "Content-Type: application/edi-x12\r\n\r\nST*850*0001~SE*2*0001~".getBytes();
        Party alice = party("alice");
        Files.write(Path.of("compressed.der"), compress(order));
        Files.write(Path.of("doubled-hash.der"), signDoubled(order));
        Files.write(Path.of("compressed-inside.der"), encrypt(entity("signed-data",
            sign(entity("compressed-data", compress(order)), "SHA256withRSAandMGF1", alice, true))));
        Files.write(Path.of("compressed-outside.der"), encrypt(entity("compressed-data",
            compress(entity("signed-data", sign(order, "SHA384withECDSA", party("curve"), true))))));
    }
}
