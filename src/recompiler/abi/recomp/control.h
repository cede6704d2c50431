/* Entering, leaving, calls, the budget and system calls. These are macros because they return from,
 * or jump inside, the function that uses them. All of them need ctx; those marked "generated" also
 * need the locals target and resume and the label dispatch. */

/* A generated function keeps guest state in locals and redefines these three for what it uses.
 * SYNC_OUT puts the locals back before anybody else looks at the context, SYNC_IN takes them again. */
#define SYNC_OUT()                                                                                           \
    do {                                                                                                     \
    } while (0)
#define SYNC_IN()                                                                                            \
    do {                                                                                                     \
    } while (0)
#define BUDGET_LEFT ctx->budget

/* Where the C stack stands. */
static ALWAYS_INLINE uintptr_t recomp_stack(void) {
    uintptr_t position;
#if defined(__x86_64__)
    __asm__("movq %%rsp, %0" : "=r"(position));
#elif defined(__aarch64__)
    __asm__("mov %0, sp" : "=r"(position));
#else
    position = (uintptr_t)__builtin_frame_address(0);
#endif
    return position;
}

/* Hands control to the host. The context must be complete. */
static ALWAYS_INLINE uint32_t recomp_stop(Context* ctx, uint32_t reason) {
    ctx->exit = reason;
    return RECOMP_STOPPED;
}

/* Comes first in a function, before any local is loaded. Every caller passes the stop on, and the
 * host starts again at r15 with its whole stack. */
#define STACK_CHECK()                                                                                        \
    do {                                                                                                     \
        if (UNLIKELY(recomp_stack() < ctx->stack_limit)) return recomp_stop(ctx, EXIT_UNWIND);               \
    } while (0)

/* Stands where a function goes when r15 is not its start, which it never is for a stale function.
 * Takes no semicolon. */
#define STALE_CHECK(flag)                                                                                    \
    if (UNLIKELY(flag)) return recomp_stop(ctx, EXIT_UNWIND);

/* Where a jump to value lands: Thumb code, which bit 0 chooses, is aligned to 2 and ARM code to 4. */
static ALWAYS_INLINE uint32_t recomp_aligned(uint32_t value) {
    return value & (value << 1 | ~3u);
}

/* Returns to r15 in the current state. */
#define RETURN()                                                                                             \
    do {                                                                                                     \
        SYNC_OUT();                                                                                          \
        return ctx->r[15] | ctx->thumb;                                                                      \
    } while (0)

/* Returns to an address whose bit 0 chooses the state. */
#define RETURN_TO(value)                                                                                     \
    do {                                                                                                     \
        uint32_t to_ = (value);                                                                              \
        SYNC_OUT();                                                                                          \
        ctx->thumb = to_ & 1;                                                                                \
        ctx->r[15] = recomp_aligned(to_);                                                                    \
        return to_;                                                                                          \
    } while (0)

/* Returns from ARM code and from Thumb code, where only a change of state writes thumb. */
#define RETURN_TO_A(value)                                                                                   \
    do {                                                                                                     \
        uint32_t to_ = (value);                                                                              \
        SYNC_OUT();                                                                                          \
        ctx->r[15] = to_;                                                                                    \
        if (UNLIKELY(to_ & 3)) {                                                                             \
            ctx->thumb = to_ & 1;                                                                            \
            ctx->r[15] = recomp_aligned(to_);                                                                \
        }                                                                                                    \
        return to_;                                                                                          \
    } while (0)

#define RETURN_TO_T(value)                                                                                   \
    do {                                                                                                     \
        uint32_t to_ = (value);                                                                              \
        SYNC_OUT();                                                                                          \
        if (UNLIKELY(!(to_ & 1))) {                                                                          \
            ctx->thumb = 0;                                                                                  \
            ctx->r[15] = to_ & ~3u;                                                                          \
        } else {                                                                                             \
            ctx->r[15] = to_ & ~1u;                                                                          \
        }                                                                                                    \
        return to_;                                                                                          \
    } while (0)

#define TAIL_CALL(code)                                                                                      \
    do {                                                                                                     \
        SYNC_OUT();                                                                                          \
        return (code)(ctx);                                                                                  \
    } while (0)

/* Runs whatever code the host has for r15. */
static inline uint32_t recomp_call(Context* ctx) {
    Code code = ctx->host->lookup(ctx, ctx->r[15] | ctx->thumb);
    if (LIKELY(code)) return code(ctx);
    return recomp_stop(ctx, EXIT_UNWIND);
}

/* A call from hand-written code, which goes on wherever the callee returned to.
 *
 * It cannot be resumed. When the callee stops, the caller's C frame is gone and the host carries on
 * inside the callee; a stop in the callee's first block runs the caller again from its start. So
 * what stands before a CALL must be safe to repeat, and nothing that must happen may follow it. */
#define CALL(code)                                                                                           \
    do {                                                                                                     \
        SYNC_OUT();                                                                                          \
        if (UNLIKELY((code)(ctx) == RECOMP_STOPPED)) return RECOMP_STOPPED;                                  \
        SYNC_IN();                                                                                           \
    } while (0)

/* Generated: a call that costs one compare. Anything but a return to link, a stop included, goes to
 * the function's one RETURNED_ELSEWHERE. */
#define CALL_RETURNING(code, link)                                                                           \
    do {                                                                                                     \
        SYNC_OUT();                                                                                          \
        if (UNLIKELY((code)(ctx) != (link))) goto returned_elsewhere;                                        \
        SYNC_IN();                                                                                           \
    } while (0)

/* Generated: passes a stop on, or goes on wherever the guest now is. */
#define RETURNED_ELSEWHERE()                                                                                 \
    returned_elsewhere:                                                                                      \
    if (ctx->exit) return RECOMP_STOPPED;                                                                    \
    SYNC_IN();                                                                                               \
    target = ctx->r[15];                                                                                     \
    goto dispatch

/* Generated: a jump that may switch state. Dispatch can go anywhere, so the context is completed.
 * A jump table's blocks lead back to dispatch, which leads to every block. If the locals went around with
 * them, each would depend on all others, and GCC 12 can follow that for hours. So they are read anew, and the
 * empty assembly keeps the compiler from knowing what it will read. */
#define JUMP_TO(value)                                                                                       \
    do {                                                                                                     \
        uint32_t to_ = (value);                                                                              \
        SYNC_OUT();                                                                                          \
        ctx->thumb = to_ & 1;                                                                                \
        target = recomp_aligned(to_);                                                                        \
        __asm__("" : : : "memory");                                                                          \
        SYNC_IN();                                                                                           \
        goto dispatch;                                                                                       \
    } while (0)

/* Where a branch leads that the console has linked, by the guest's own word at its address. Bit 0 is set for
 * Thumb code. */
static ALWAYS_INLINE uint32_t recomp_arm_target(uint32_t word, uint32_t address) {
    uint32_t target = address + 8 + (uint32_t)((int32_t)(word << 8) >> 6);
    return word >> 28 == 15 ? (target + (word >> 23 & 2)) | 1 : target;
}

static ALWAYS_INLINE uint32_t recomp_thumb_target(uint32_t word, uint32_t address) {
    uint32_t target = address + 4 + (uint32_t)((int32_t)(word << 21) >> 9) + (word >> 15 & 0xFFE);
    return word >> 28 & 1 ? target | 1 : target & ~3u;
}

/* Whether it is still BL or BLX. */
static ALWAYS_INLINE int recomp_is_arm_call(uint32_t word) {
    return (word >> 24 & 15) == 11 || word >> 25 == 0x7D;
}

static ALWAYS_INLINE int recomp_is_thumb_call(uint32_t word) {
    return (word & 0xE800F800) == 0xE800F000;
}

/* Charges count instructions. A charge that does not fit is not taken: the host resumes at address
 * with the budget as it was. */
#define BUDGET(address, count)                                                                               \
    if (UNLIKELY((BUDGET_LEFT -= (count)) < 0)) {                                                            \
        BUDGET_LEFT += (count);                                                                              \
        SYNC_OUT();                                                                                          \
        ctx->r[15] = (address);                                                                              \
        return recomp_stop(ctx, EXIT_BUDGET);                                                                \
    }

/* Generated: the same charge at the head of a block. Blocks share exits at the function's end.
 * The empty assembly keeps the compiler from holding on to the old budget, in a register of its own. */
#define BLOCK_TO(address, count, way)                                                                        \
    do {                                                                                                     \
        if (UNLIKELY((BUDGET_LEFT -= (count)) < 0)) {                                                        \
            __asm__("" : "+r"(BUDGET_LEFT));                                                                 \
            BUDGET_LEFT += (count);                                                                          \
            resume = (address);                                                                              \
            goto way;                                                                                        \
        }                                                                                                    \
    } while (0)

#define BLOCK(address, count) BLOCK_TO(address, count, out_of_budget)

#define OUT_OF_BUDGET_AT(way)                                                                                \
    way:                                                                                                     \
    SYNC_OUT();                                                                                              \
    ctx->r[15] = resume;                                                                                     \
    return recomp_stop(ctx, EXIT_BUDGET)

#define OUT_OF_BUDGET() OUT_OF_BUDGET_AT(out_of_budget)

/* One instruction for the host's interpreter, which sets r15 only when it branches or fails. */
#define INTERPRET(address, opcode)                                                                           \
    do {                                                                                                     \
        SYNC_OUT();                                                                                          \
        ctx->host->interpret(ctx, address, opcode);                                                          \
        if (UNLIKELY(ctx->exit)) return RECOMP_STOPPED;                                                      \
        SYNC_IN();                                                                                           \
    } while (0)

/* A system call that goes to the host unless answered, an expression over the complete context, is
 * true. next is the address after the svc instruction. */
#define SVC_UNLESS(answered, next, number)                                                                   \
    do {                                                                                                     \
        SYNC_OUT();                                                                                          \
        ctx->r[15] = (next);                                                                                 \
        if (UNLIKELY(!(answered))) {                                                                         \
            ctx->host->svc(ctx, number);                                                                     \
            if (UNLIKELY(ctx->exit)) return RECOMP_STOPPED;                                                  \
        }                                                                                                    \
        SYNC_IN();                                                                                           \
    } while (0)

#define SVC(next, number)                                                                                    \
    do {                                                                                                     \
        SYNC_OUT();                                                                                          \
        ctx->r[15] = (next);                                                                                 \
        ctx->host->svc(ctx, number);                                                                         \
        if (UNLIKELY(ctx->exit)) return RECOMP_STOPPED;                                                      \
        SYNC_IN();                                                                                           \
    } while (0)

/* Records a system call that the code answered itself, before its cost is charged. */
#define ANSWERED(at)                                                                                         \
    do {                                                                                                     \
        ctx->tick_last = ctx->tick_end - (uint64_t)(int64_t)ctx->budget;                                     \
        ctx->trail[ctx->done++ % RECOMP_TRAIL] = (at);                                                       \
    } while (0)

/* Whether the word at an address is the lent mutex's handle. One out of direct reach is not. */
static ALWAYS_INLINE int recomp_held_at(Context* ctx, uint32_t address) {
    const uint8_t* word = mem_read_span(ctx, address, 4);
    return word && load32(word) == ctx->held;
}

/* The three calls that the code answers where the host allows it. Each says whether it did. */
static ALWAYS_INLINE int recomp_answer_tick(Context* ctx, uint32_t at) {
    if (ctx->tick_at != at || ctx->budget <= ctx->tick_floor) return 0;
    ANSWERED(at);
    ctx->budget -= ctx->tick_cost;
    ctx->ticks++;
    ctx->r[0] = (uint32_t)ctx->tick_last;
    ctx->r[1] = (uint32_t)(ctx->tick_last >> 32);
    return 1;
}

static ALWAYS_INLINE int recomp_answer_wait(Context* ctx, uint32_t at) {
    if (ctx->wait_at != at || ctx->budget <= ctx->held_floor) return 0;
    if (ctx->r[2] != 1 || !recomp_held_at(ctx, ctx->r[1])) return 0;
    ANSWERED(at);
    ctx->holding++;
    ctx->r[0] = 0;
    ctx->r[1] = 0;
    return 1;
}

static ALWAYS_INLINE int recomp_answer_release(Context* ctx, uint32_t at) {
    if (ctx->release_at != at || ctx->budget <= ctx->held_floor) return 0;
    if (ctx->r[0] != ctx->held || !ctx->holding) return 0;
    ANSWERED(at);
    ctx->holding--;
    ctx->r[0] = 0;
    return 1;
}

/* GetSystemTick, WaitSynchronizationN and ReleaseMutex. thumb is 1 in Thumb code. */
#define SVC_TICK(next, thumb) SVC_UNLESS(recomp_answer_tick(ctx, (next) | (thumb)), next, 0x28)
#define SVC_WAIT(next, thumb) SVC_UNLESS(recomp_answer_wait(ctx, (next) | (thumb)), next, 0x25)
#define SVC_RELEASE(next, thumb) SVC_UNLESS(recomp_answer_release(ctx, (next) | (thumb)), next, 0x14)
