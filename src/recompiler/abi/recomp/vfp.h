/* Floating point. Arithmetic is the host's, one C operation at a time and never fused. Only results
 * are flushed to zero; operands are read as they are. */

/* Results that are zero or subnormal become a zero of the same sign. */
#define FPSCR_FZ (1u << 24)
/* The length of short vectors, minus one. */
#define FPSCR_LEN (7u << 16)

/* A generated function redefines this to a local. */
#define FPSCR(c) (*(c)->fpscr)

static ALWAYS_INLINE float vfp_from_s(uint32_t bits) {
    float value;
    memcpy(&value, &bits, 4);
    return value;
}

static ALWAYS_INLINE double vfp_from_d(uint32_t low, uint32_t high) {
    uint64_t bits = low | (uint64_t)high << 32;
    double value;
    memcpy(&value, &bits, 8);
    return value;
}

/* What a flush leaves: the sign. GCC turns an inline flush into conditional moves on an integer
 * copy of every result, which keeps results out of the floating-point registers. Out of line it
 * stays a branch that is hardly ever taken. */
#if defined(__GNUC__) && !defined(__clang__)
#define VFP_FLUSH_HELPER __attribute__((noinline, cold, unused))
#else
#define VFP_FLUSH_HELPER ALWAYS_INLINE
#endif

static VFP_FLUSH_HELPER uint32_t vfp_flushed_s(uint32_t bits) {
    return bits & 0x80000000u;
}

static VFP_FLUSH_HELPER uint64_t vfp_flushed_d(uint64_t bits) {
    return bits & 0x8000000000000000ull;
}

/* An operation that makes a NaN of numbers gives a positive one on the console, and a negative one on x86.
 * Programs that keep values in the bits of NaNs rely on it. For singles only quotients and roots mind: there
 * the test costs nothing, while it would slow down every product and sum by half. */
static ALWAYS_INLINE float vfp_own_nan_s(float value) {
    uint32_t bits;
    memcpy(&bits, &value, 4);
    return UNLIKELY(bits == 0xFFC00000u) ? -value : value;
}

/* A result's bits. The test passes over zeros, which are common and which a flush would not change:
 * with the sign shifted out and 1 taken off, only subnormals lie below the smallest normal. */
static ALWAYS_INLINE uint32_t vfp_to_s_in(uint32_t fpscr, float value) {
    uint32_t bits;
    memcpy(&bits, &value, 4);
    if (UNLIKELY(bits * 2 - 1 < 0x00FFFFFFu) && (fpscr & FPSCR_FZ)) return vfp_flushed_s(bits);
    return bits;
}

static ALWAYS_INLINE uint64_t vfp_to_d_in(uint32_t fpscr, double value) {
    uint64_t bits;
    memcpy(&bits, &value, 8);
    if (UNLIKELY(bits * 2 - 1 < 0x001FFFFFFFFFFFFFull) && (fpscr & FPSCR_FZ)) return vfp_flushed_d(bits);
    if (UNLIKELY(bits == 0xFFF8000000000000ull)) return 0x7FF8000000000000ull;
    return bits;
}

#define vfp_to_s(c, value) vfp_to_s_in(FPSCR(c), value)
#define vfp_to_d(c, value) vfp_to_d_in(FPSCR(c), value)

/* Stores a double result into two word-sized places, locals or slots of the context. */
#define VFP_SET_D(low, high, value)                                                                          \
    do {                                                                                                     \
        uint64_t bits_ = vfp_to_d(ctx, value);                                                               \
        (low) = (uint32_t)bits_;                                                                             \
        (high) = (uint32_t)(bits_ >> 32);                                                                    \
    } while (0)

/* The registers in the context, for hand-written code. */
static ALWAYS_INLINE float vfp_s(Context* ctx, int r) {
    return vfp_from_s(ctx->vfp[r]);
}

static ALWAYS_INLINE double vfp_d(Context* ctx, int d) {
    return vfp_from_d(ctx->vfp[2 * d], ctx->vfp[2 * d + 1]);
}

static ALWAYS_INLINE void vfp_set_s(Context* ctx, int r, float value) {
    ctx->vfp[r] = vfp_to_s(ctx, value);
}

static ALWAYS_INLINE void vfp_set_d(Context* ctx, int d, double value) {
    VFP_SET_D(ctx->vfp[2 * d], ctx->vfp[2 * d + 1], value);
}

/* The FPSCR with the NZCV of a compare in its top bits. Singles are compared widened. */
static ALWAYS_INLINE uint32_t vfp_compared(uint32_t fpscr, double a, double b) {
    uint32_t nzcv = a < b ? 0x8 : a > b ? 0x2 : a == b ? 0x6 : 0x3;
    return (fpscr & 0x0FFFFFFFu) | nzcv << 28;
}

#define vfp_compare(c, a, b) (FPSCR(c) = vfp_compared(FPSCR(c), a, b))

/* Conversions toward zero. They clamp, and a NaN gives 0. */
static ALWAYS_INLINE uint32_t vfp_to_s32(double value) {
    if (LIKELY(fabs(value) < 2147483648.0)) return (uint32_t)(int32_t)value;
    return value > 0 ? 0x7FFFFFFFu : value < 0 ? 0x80000000u : 0;
}

static ALWAYS_INLINE uint32_t vfp_to_u32(double value) {
    if (UNLIKELY(value >= 4294967295.0)) return 0xFFFFFFFFu;
    return value > 0 ? (uint32_t)value : 0;
}

/* The numbered operations. The single form is never given 9 to 11: vfp_vector moves bits for them. */
static inline float vfp_apply_s(int op, float a, float b, float acc) {
    switch (op) {
    case 0: return acc + a * b;
    case 1: return acc - a * b;
    case 2: return -acc + a * b;
    case 3: return -acc - a * b;
    case 4: return a * b;
    case 5: return -(a * b);
    case 6: return a + b;
    case 7: return a - b;
    case 8: return vfp_own_nan_s(a / b);
    default: return vfp_own_nan_s(sqrtf(b));
    }
}

static inline double vfp_apply_d(int op, double a, double b, double acc) {
    switch (op) {
    case 0: return acc + a * b;
    case 1: return acc - a * b;
    case 2: return -acc + a * b;
    case 3: return -acc - a * b;
    case 4: return a * b;
    case 5: return -(a * b);
    case 6: return a + b;
    case 7: return a - b;
    case 8: return a / b;
    case 9: return b;
    case 10: return fabs(b);
    case 11: return -b;
    default: return sqrt(b);
    }
}

/* Where a register is on step i of a short vector. It wraps inside its bank, a power of two. */
static inline int vfp_step(int reg, int bank, int i, int stride) {
    return (reg & ~(bank - 1)) | ((reg + i * stride) & (bank - 1));
}

/* The word that holds the sign, after a copy (9), an absolute value (10) or a negation (11). */
static inline uint32_t vfp_move_sign(int op, uint32_t word) {
    return op == 10 ? word & 0x7FFFFFFFu : op == 11 ? word ^ 0x80000000u : word;
}

/* Runs one operation over the short vector that the FPSCR shapes. An m in the first bank is a
 * scalar. Moves never flush, because the bits of two singles can read as a subnormal double. */
static __attribute__((unused)) void vfp_vector(Context* ctx, int op, int wide, int d, int n, int m) {
    uint32_t fpscr = *ctx->fpscr;
    int length = (int)((fpscr & FPSCR_LEN) >> 16) + 1, stride = ((fpscr >> 20) & 3) == 3 ? 2 : 1;
    int bank = wide ? 4 : 8, last = wide ? 15 : 31, moves = op >= 9 && op <= 11;
    for (int i = 0; i < length; i++) {
        int dd = vfp_step(d, bank, i, stride) & last, nn = vfp_step(n, bank, i, stride) & last;
        int mm = m < bank ? m : vfp_step(m, bank, i, stride) & last;
        if (wide && moves) {
            ctx->vfp[2 * dd] = ctx->vfp[2 * mm];
            ctx->vfp[2 * dd + 1] = vfp_move_sign(op, ctx->vfp[2 * mm + 1]);
        } else if (wide) {
            vfp_set_d(ctx, dd, vfp_apply_d(op, vfp_d(ctx, nn), vfp_d(ctx, mm), vfp_d(ctx, dd)));
        } else if (moves) {
            ctx->vfp[dd] = vfp_move_sign(op, ctx->vfp[mm]);
        } else {
            vfp_set_s(ctx, dd, vfp_apply_s(op, vfp_s(ctx, nn), vfp_s(ctx, mm), vfp_s(ctx, dd)));
        }
    }
}

/* Short vectors always work on the registers in the context. */
#define VFP_VECTOR(c, ...)                                                                                   \
    do {                                                                                                     \
        SYNC_OUT();                                                                                          \
        vfp_vector(c, __VA_ARGS__);                                                                          \
        SYNC_IN();                                                                                           \
    } while (0)
