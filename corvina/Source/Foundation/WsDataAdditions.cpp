/*
 * Hashes a byte array with OpenSSL in one call and returns the raw digest, not hexadecimal text.
 */
#include "corvina/Source/Foundation/WsDataAdditions.h"

#include <openssl/evp.h>

QByteArray MD5(const QByteArray& data)
{
    unsigned char digest[EVP_MAX_MD_SIZE];
    unsigned int size = 0;
    EVP_Digest(data.data(), size_t(data.size()), digest, &size, EVP_md5(), nullptr);
    return QByteArray(reinterpret_cast<const char*>(digest), qsizetype(size));
}
