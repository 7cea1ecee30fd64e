// md5.h: the MD5 message digest of RFC 1321. It detects accidental damage; it is no protection
// against forgery.
#pragma once

#include <cstddef>
#include <cstdint>

struct evp_md_ctx_st;

// Holds memory from md5_init() until md5_final().
struct md5_context {
    evp_md_ctx_st *state;
};

using md5_digest = std::uint8_t[16];

void md5_init(md5_context *context);
void md5_update(md5_context *context, const void *data, std::size_t length);
// Also frees the context's memory.
void md5_final(md5_digest digest, md5_context *context);

// The digest of one buffer.
void md5_buffer(md5_digest digest, const void *data, std::size_t length);
