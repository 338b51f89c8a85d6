// Certificates for tests of TLS.
#pragma once

#include "platform/server_end.h"

#include <gtest/gtest.h>

#include <cstdio>
#include <memory>
#include <openssl/pem.h>
#include <openssl/x509v3.h>
#include <sys/stat.h>
#include <unistd.h>
#include <vector>

namespace tanvoro {

using Key = std::unique_ptr<EVP_PKEY, decltype(&EVP_PKEY_free)>;
using Certificate = std::unique_ptr<X509, decltype(&X509_free)>;

/// Certificates that a test makes, in files of their own.
struct Authority {
    // Members are initialised in the order of their declaration before this body runs, so the
    // certificate of the authority exists already when the folder is made. The process id in the
    // name keeps test programs that run at the same time apart.
    explicit Authority(const char *name) : folder(testing::TempDir() + name + std::to_string(::getpid())) {
        ::mkdir(folder.c_str(), 0700);
        // The private key of the authority is not written. This must stay the first file, because
        // file() returns the front of the list.
        write("ca", certificate.get(), nullptr);
    }
    // The files go first, since rmdir removes only an empty folder.
    ~Authority() {
        for (const std::string &file : files) ::unlink(file.c_str());
        ::rmdir(folder.c_str());
    }

    /// A certificate for the address, signed by the authority, and its key.
    ListenOptions server(const char *address) {
        Key own(EVP_EC_gen("P-256"), EVP_PKEY_free);
        Certificate issued = make(own.get(), address, ("IP:" + std::string(address)).c_str(), certificate.get());
        // Certificate and key go into one PEM file, so both options can name the same path.
        const std::string file = write(address, issued.get(), own.get());
        return {.certificate_file = file, .key_file = file};
    }
    std::string file() const { return files.front(); }

private:
    // Without an issuer the certificate is issued by its own subject and marked as a CA. With one
    // it gets the alternative name instead. Both kinds are signed with the authority's key.
    Certificate make(EVP_PKEY *own, const char *name, const char *alternative, X509 *issuer) {
        Certificate made(X509_new(), X509_free);
        X509_set_version(made.get(), X509_VERSION_3);
        // The authority gets 1, as no file is written yet; the first server certificate gets 2,
        // because "ca" is listed by then.
        ASN1_INTEGER_set(X509_get_serialNumber(made.get()), static_cast<long>(files.size() + 1));
        X509_gmtime_adj(X509_getm_notBefore(made.get()), -60);
        X509_gmtime_adj(X509_getm_notAfter(made.get()), 3600);
        X509_set_pubkey(made.get(), own);
        X509_NAME *subject = X509_get_subject_name(made.get());
        X509_NAME_add_entry_by_txt(subject, "CN", MBSTRING_ASC, reinterpret_cast<const uint8_t *>(name), -1, -1, 0);
        X509_set_issuer_name(made.get(), issuer ? X509_get_subject_name(issuer) : subject);
        X509_EXTENSION *extension =
            issuer ? X509V3_EXT_conf_nid(nullptr, nullptr, NID_subject_alt_name, alternative)
                   : X509V3_EXT_conf_nid(nullptr, nullptr, NID_basic_constraints, "critical,CA:TRUE");
        // X509_add_ext stores a copy, so the extension is still ours to free.
        X509_add_ext(made.get(), extension, -1);
        X509_EXTENSION_free(extension);
        X509_sign(made.get(), key.get(), EVP_sha256());
        return made;
    }
    std::string write(const std::string &name, X509 *written, EVP_PKEY *own) {
        files.push_back(folder + "/" + name + ".pem");
        FILE *file = std::fopen(files.back().c_str(), "w");
        PEM_write_X509(file, written);
        if (own) PEM_write_PrivateKey(file, own, nullptr, nullptr, 0, nullptr, nullptr);
        std::fclose(file);
        return files.back();
    }

    std::string folder;
    std::vector<std::string> files;
    Key key{EVP_EC_gen("P-256"), EVP_PKEY_free};
    // Needs both files and key, so it has to be declared after them.
    Certificate certificate = make(key.get(), "authority", nullptr, nullptr);
};

} // namespace tanvoro
