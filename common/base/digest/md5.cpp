/*
 * Computes MD5 digests with OpenSSL's EVP functions: a context is started, fed in as many parts as
 * the caller likes and finished, and md5_buffer() runs these steps over one buffer.
 */
#include "common/base/digest/md5.h"

#include <utility>

#include <openssl/evp.h>

#include "common/base/debug/assert.h"

void md5_init(md5_context *context)
{
    context->state = EVP_MD_CTX_new();
    bool started = context->state && EVP_DigestInit(context->state, EVP_md5());
    DBG_ASSERT(started);
}

void md5_update(md5_context *context, const void *data, std::size_t length)
{
    EVP_DigestUpdate(context->state, data, length);
}

void md5_final(md5_digest digest, md5_context *context)
{
    EVP_DigestFinal(context->state, digest, nullptr);
    // Leaves null in the context instead of a pointer to freed memory.
    EVP_MD_CTX_free(std::exchange(context->state, nullptr));
}

void md5_buffer(md5_digest digest, const void *data, std::size_t length)
{
    md5_context context;
    md5_init(&context);
    md5_update(&context, data, length);
    md5_final(digest, &context);
}
