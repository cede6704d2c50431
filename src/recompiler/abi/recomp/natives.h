/* Overrides, and the natives: the guest C library's divisions, run on the host.
 *
 * A native is exact. It charges what the library's code takes, and writes the same words below the
 * stack pointer. It leaves r12, lr and the flags alone, which no caller reads after a call. Where it
 * cannot be exact the original runs: a division by zero, the one quotient that overflows, a way through
 * the code whose length varies, and a budget that cannot pay for the whole division. */

/* The head of a function that runs instead of the generated one at an address (odd for Thumb), or
 * at an offset in a module. */
#define RECOMP_OVERRIDE(address) uint32_t override_##address(Context* ctx)
#define RECOMP_OVERRIDE_IN(module, offset) uint32_t override_##module##_##offset(Context* ctx)

/* The generated function that an override replaces, from overrides.h, for CALL or TAIL_CALL. */
#define RECOMP_ORIGINAL(address) original_##address
#define RECOMP_ORIGINAL_IN(module, offset) original_##module##_##offset

/* Natives run while this is 1. The host may clear it. */
extern RECOMP_EXPORT uint8_t recomp_natives;

/* Two registers as one value. They stay two loads: a wide one would wait for the caller's two
 * narrow stores to reach the cache. */
static ALWAYS_INLINE uint64_t native_pair(Context* ctx, int low) {
    uint32_t bottom = ctx->r[low], top = ctx->r[low + 1];
#ifdef __GNUC__
    __asm__("" : "+r"(bottom), "+r"(top));
#endif
    return (uint64_t)top << 32 | bottom;
}

static ALWAYS_INLINE void native_set_pair(Context* ctx, int low, uint64_t value) {
    ctx->r[low] = (uint32_t)value;
    ctx->r[low + 1] = (uint32_t)(value >> 32);
}

static ALWAYS_INLINE int native_leading_zeros(uint64_t value) {
    return value ? __builtin_clzll(value) : 64;
}

/* The number of significant bits of n / d. */
static ALWAYS_INLINE int native_bits(uint64_t n, uint64_t d) {
    int longer = native_leading_zeros(d) - native_leading_zeros(n);
    return n < d ? 0 : longer + (n >= d << longer);
}

static ALWAYS_INLINE uint64_t native_magnitude(int64_t value) {
    return value < 0 ? -(uint64_t)value : (uint64_t)value;
}

/* What the library's unsigned 64-bit division pushes on the way in: r4, r5, r6 and lr. */
static ALWAYS_INLINE void native_push_ll_udiv(Context* ctx, uint32_t sp, uint32_t r4, uint32_t lr) {
    uint8_t* span = mem_write_span(ctx, sp - 16, 16);
    SPAN_WRITE32(span, 0, sp - 16, r4);
    SPAN_WRITE32(span, 4, sp - 12, ctx->r[5]);
    SPAN_WRITE32(span, 8, sp - 8, ctx->r[6]);
    SPAN_WRITE32(span, 12, sp - 4, lr);
}

/* The library goes bit by bit through a short quotient. For a longer one it takes a reciprocal, with more
 * steps for a divisor over 32 bits. */
static ALWAYS_INLINE int native_way_of_64(uint64_t n, uint64_t d) {
    int longer = native_leading_zeros(d) - native_leading_zeros(n);
    if (longer < 0) return 0;
    if (longer <= 4) return 1 + longer;
    return d >> 32 ? 7 : 6;
}

/* Each routine has three parts: whether it can run natively, which way the library's code would take, and
 * the operation. The recompiler has measured each way on the title's own copy of the code: the costs are
 * indexed by the way, and 0 where they vary.
 * The 32-bit ones divide r0 by r1 and leave the quotient in r0, the remainder in r1. */
static ALWAYS_INLINE int native_uidivmod_fits(Context* ctx) {
    return ctx->r[1] != 0;
}

static ALWAYS_INLINE int native_uidivmod_way(Context* ctx) {
    return native_bits(ctx->r[0], ctx->r[1]);
}

static ALWAYS_INLINE void native_uidivmod(Context* ctx, uint32_t address) {
    uint32_t n = ctx->r[0], d = ctx->r[1];
    (void)address;
    ctx->r[0] = n / d;
    ctx->r[1] = n % d;
}

static ALWAYS_INLINE int native_idivmod_fits(Context* ctx) {
    return ctx->r[1] != 0 && !(ctx->r[0] == 0x80000000u && ctx->r[1] == 0xFFFFFFFFu);
}

static ALWAYS_INLINE int native_idivmod_way(Context* ctx) {
    int32_t n = (int32_t)ctx->r[0], d = (int32_t)ctx->r[1];
    int bits = native_bits(native_magnitude(n), native_magnitude(d));
    return n < 0 || d < 0 ? 33 + bits : bits;
}

static ALWAYS_INLINE void native_idivmod(Context* ctx, uint32_t address) {
    int32_t n = (int32_t)ctx->r[0], d = (int32_t)ctx->r[1];
    (void)address;
    ctx->r[0] = (uint32_t)(n / d);
    ctx->r[1] = (uint32_t)(n % d);
}

/* The 64-bit ones divide r0:r1 by r2:r3 and leave the quotient in r0:r1, the remainder in r2:r3. */
static ALWAYS_INLINE int native_uldivmod_fits(Context* ctx) {
    return native_pair(ctx, 2) != 0;
}

static ALWAYS_INLINE int native_uldivmod_way(Context* ctx) {
    return native_way_of_64(native_pair(ctx, 0), native_pair(ctx, 2));
}

static ALWAYS_INLINE void native_uldivmod(Context* ctx, uint32_t address) {
    uint64_t n = native_pair(ctx, 0), d = native_pair(ctx, 2);
    (void)address;
    native_push_ll_udiv(ctx, ctx->r[13], ctx->r[4], ctx->r[14]);
    native_set_pair(ctx, 0, n / d);
    native_set_pair(ctx, 2, n % d);
}

static ALWAYS_INLINE int native_ldivmod_fits(Context* ctx) {
    int64_t n = (int64_t)native_pair(ctx, 0), d = (int64_t)native_pair(ctx, 2);
    return d != 0 && !(n == INT64_MIN && d == -1);
}

static ALWAYS_INLINE int native_ldivmod_way(Context* ctx) {
    int64_t n = (int64_t)native_pair(ctx, 0), d = (int64_t)native_pair(ctx, 2);
    int signs = (n < 0) + 2 * (d < 0);
    return 8 * signs + native_way_of_64(native_magnitude(n), native_magnitude(d));
}

/* The library's routine pushes r4 and lr, then calls the unsigned one, from offset 0x28, with the
 * operands' signs in r4. */
static ALWAYS_INLINE void native_ldivmod(Context* ctx, uint32_t address) {
    int64_t n = (int64_t)native_pair(ctx, 0), d = (int64_t)native_pair(ctx, 2);
    uint32_t sp = ctx->r[13], signs = (uint32_t)((int32_t)ctx->r[1] >> 1) ^ (ctx->r[3] >> 1);
    mem_write32(ctx, sp - 8, ctx->r[4]);
    mem_write32(ctx, sp - 4, ctx->r[14]);
    native_push_ll_udiv(ctx, sp - 8, signs, address + 0x2C);
    native_set_pair(ctx, 0, (uint64_t)(n / d));
    native_set_pair(ctx, 2, (uint64_t)(n % d));
}

/* The whole body of the override of the routine name at address. */
#define RECOMP_NATIVE(address, name, costs, original)                                                        \
    if (LIKELY(recomp_natives) && native_##name##_fits(ctx)) {                                               \
        int32_t cost_ = (costs)[native_##name##_way(ctx)];                                                   \
        if (LIKELY(cost_ != 0 && BUDGET_LEFT >= cost_)) {                                                    \
            BUDGET_LEFT -= cost_;                                                                            \
            native_##name(ctx, address);                                                                     \
            RETURN_TO(ctx->r[14]);                                                                           \
        }                                                                                                    \
    }                                                                                                        \
    return (original)(ctx);
