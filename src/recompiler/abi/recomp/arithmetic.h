/* Conditions, saturation, the parallel instructions and shifts by a register. */

/* The conditions, in the order of the instruction's condition field. */
#define C_EQ (ctx->z)
#define C_NE (!ctx->z)
#define C_CS (ctx->c)
#define C_CC (!ctx->c)
#define C_MI (ctx->n)
#define C_PL (!ctx->n)
#define C_VS (ctx->v)
#define C_VC (!ctx->v)
#define C_HI (ctx->c && !ctx->z)
#define C_LS (!ctx->c || ctx->z)
#define C_GE (ctx->n == ctx->v)
#define C_LT (ctx->n != ctx->v)
#define C_GT (!ctx->z && ctx->n == ctx->v)
#define C_LE (ctx->z || ctx->n != ctx->v)

/* Rotates by amount mod 32. */
static inline uint32_t ror32(uint32_t value, uint32_t amount) {
    return (value >> (amount & 31)) | (value << (-amount & 31));
}

/* The bottom or top halfword, sign-extended. */
#define HALF(value, top) ((int64_t)(int16_t)((top) ? (value) >> 16 : (value)))

/* Both clamps set *clamped when they had to, and never clear it. */
static inline int64_t saturate_signed(int64_t value, int bits, int* clamped) {
    int64_t max = ((int64_t)1 << (bits - 1)) - 1, min = -max - 1;
    if (value >= min && value <= max) return value;
    *clamped = 1;
    return value < min ? min : max;
}

static inline int64_t saturate_unsigned(int64_t value, int bits, int* clamped) {
    int64_t max = bits >= 32 ? 0xFFFFFFFF : ((int64_t)1 << bits) - 1;
    if (value >= 0 && value <= max) return value;
    *clamped = 1;
    return value < 0 ? 0 : max;
}

/* SSAT and USAT. Sets q when it clamps. */
static inline uint32_t media_saturate(Context* ctx, int64_t value, int bits, int is_unsigned) {
    int clamped = 0;
    value = is_unsigned ? saturate_unsigned(value, bits, &clamped) : saturate_signed(value, bits, &clamped);
    if (clamped) ctx->q = 1;
    return (uint32_t)value;
}

/* SSAT16 and USAT16: each halfword on its own. */
static inline uint32_t media_saturate16(Context* ctx, uint32_t value, int bits, int is_unsigned) {
    uint32_t low = media_saturate(ctx, HALF(value, 0), bits, is_unsigned);
    uint32_t high = media_saturate(ctx, HALF(value, 1), bits, is_unsigned);
    return (low & 0xFFFF) | (high << 16);
}

/* Clamps to a signed word. Sets q when it had to. */
static inline uint32_t saturate(Context* ctx, int64_t value) {
    return media_saturate(ctx, value, 32, 0);
}

/* The low word of a sum. Sets q when the sum does not fit a signed word. */
static inline uint32_t accumulate(Context* ctx, int64_t value) {
    if (value != (int32_t)value) ctx->q = 1;
    return (uint32_t)value;
}

/* Adds halfword to halfword, with no carry between them. */
static inline uint32_t add_halves(uint32_t a, uint32_t b) {
    return ((a + b) & 0xFFFF) | ((a & 0xFFFF0000u) + (b & 0xFFFF0000u));
}

/* USAD8: the sum of the four bytes' absolute differences. */
static inline uint32_t media_usad8(uint32_t a, uint32_t b) {
    uint32_t sum = 0;
    for (int shift = 0; shift < 32; shift += 8) {
        uint32_t x = (a >> shift) & 0xFF, y = (b >> shift) & 0xFF;
        sum += x > y ? x - y : y - x;
    }
    return sum;
}

/* RBIT. */
static inline uint32_t reverse_bits(uint32_t value) {
    value = ((value >> 1) & 0x55555555u) | ((value & 0x55555555u) << 1);
    value = ((value >> 2) & 0x33333333u) | ((value & 0x33333333u) << 2);
    value = ((value >> 4) & 0x0F0F0F0Fu) | ((value & 0x0F0F0F0Fu) << 4);
    return __builtin_bswap32(value);
}

/* SEL: byte i comes from a where GE bit i is set, else from b. */
static inline uint32_t media_select(Context* ctx, uint32_t a, uint32_t b) {
    uint32_t from_a = (ctx->ge & 1 ? 0xFFu : 0) | (ctx->ge & 2 ? 0xFF00u : 0) |
                      (ctx->ge & 4 ? 0xFF0000u : 0) | (ctx->ge & 8 ? 0xFF000000u : 0);
    return (a & from_a) | (b & ~from_a);
}

/* One lane, 8 or 16 bits wide, of a parallel addition or subtraction. Never touches q. */
static ALWAYS_INLINE uint32_t media_lane(uint32_t a, uint32_t b, int width, int sub, int is_signed,
                                         int saturating, int halving, int* ge) {
    int32_t mask = (1 << width) - 1;
    int32_t sign = is_signed ? 1 << (width - 1) : 0;
    int32_t x = ((int32_t)(a & mask) ^ sign) - sign, y = ((int32_t)(b & mask) ^ sign) - sign;
    int32_t result = sub ? x - y : x + y;
    int clamped;
    *ge = is_signed || sub ? result >= 0 : result > mask;
    if (halving)
        result >>= 1;
    else if (saturating && is_signed)
        result = (int32_t)saturate_signed(result, width, &clamped);
    else if (saturating)
        result = (int32_t)saturate_unsigned(result, width, &clamped);
    return (uint32_t)(result & mask);
}

/* SADD16, QADD8, SHASX, UQSUB8 and the rest; op1 and op2 are the instruction's own fields.
 * Only the plain forms, neither saturating nor halving, write ge. */
static ALWAYS_INLINE uint32_t media_parallel(Context* ctx, int op1, int op2, uint32_t a, uint32_t b) {
    int is_signed = !(op1 & 4), saturating = (op1 & 3) == 2, halving = (op1 & 3) == 3;
    int ge0, ge1, ge2, ge3;
    uint32_t result;
    if (op2 < 4) {
        if (op2 == 1 || op2 == 2) b = ror32(b, 16);
        result = media_lane(a, b, 16, op2 & 1, is_signed, saturating, halving, &ge0) |
                 media_lane(a >> 16, b >> 16, 16, op2 & 2, is_signed, saturating, halving, &ge2) << 16;
        ge1 = ge0;
        ge3 = ge2;
    } else {
        int sub = op2 == 7;
        result = media_lane(a, b, 8, sub, is_signed, saturating, halving, &ge0) |
                 media_lane(a >> 8, b >> 8, 8, sub, is_signed, saturating, halving, &ge1) << 8 |
                 media_lane(a >> 16, b >> 16, 8, sub, is_signed, saturating, halving, &ge2) << 16 |
                 media_lane(a >> 24, b >> 24, 8, sub, is_signed, saturating, halving, &ge3) << 24;
    }
    if (!saturating && !halving) ctx->ge = (uint8_t)(ge0 | ge1 << 1 | ge2 << 2 | ge3 << 3);
    return result;
}

/* Shifts by a register. Only the amount's bottom byte counts, and 0 leaves the carry alone. */
static ALWAYS_INLINE uint32_t shift_lsl(uint32_t value, uint32_t amount, uint8_t* carry) {
    amount &= 0xFF;
    uint64_t wide = amount > 32 ? 0 : (uint64_t)value << amount;
    if (amount) *carry = (wide >> 32) & 1;
    return (uint32_t)wide;
}

static ALWAYS_INLINE uint32_t shift_lsr(uint32_t value, uint32_t amount, uint8_t* carry) {
    amount &= 0xFF;
    if (amount) *carry = amount > 32 ? 0 : (value >> (amount - 1)) & 1;
    return amount > 31 ? 0 : value >> amount;
}

static ALWAYS_INLINE uint32_t shift_asr(uint32_t value, uint32_t amount, uint8_t* carry) {
    amount &= 0xFF;
    if (amount) *carry = (value >> (amount > 32 ? 31 : amount - 1)) & 1;
    return (uint32_t)((int32_t)value >> (amount > 31 ? 31 : amount));
}

static ALWAYS_INLINE uint32_t shift_ror(uint32_t value, uint32_t amount, uint8_t* carry) {
    uint32_t result = ror32(value, amount);
    if (amount & 0xFF) *carry = result >> 31;
    return result;
}
