/* Types and constants: the records that code and host share, and those a module library exports.
 * They are compiled separately on both sides, so every offset is part of the contract. */

/* The version of this contract. A module library exports it as recomp_abi. */
#define RECOMP_ABI 8

typedef struct Context Context;

/* Runs the guest from r[15]. Returns where the guest went when it returned (the value written to
 * pc, Thumb in bit 0), or RECOMP_STOPPED when the host takes over; exit then says why. */
typedef uint32_t (*Code)(Context* ctx);

/* How many of the system calls that the code answered itself are remembered in trail. */
#define RECOMP_TRAIL 64

/* Odd and past every guest address, so no return address equals it. */
#define RECOMP_STOPPED 0xFFFFFFFFu

/* What the code asks of the host. Every callback runs on the thread that called the code.
 *
 * During the six memory callbacks the context's registers, flags, budget and FPSCR may be out of
 * date. They change none of these, take no page out of the tables and never stop the code. The
 * other three see a complete context. */
typedef struct Host {
    /* Accesses that the page tables do not serve: no page, or the value crosses the page's end. */
    uint8_t (*read8)(Context* ctx, uint32_t address);
    uint16_t (*read16)(Context* ctx, uint32_t address);
    uint32_t (*read32)(Context* ctx, uint32_t address);
    void (*write8)(Context* ctx, uint32_t address, uint8_t value);
    void (*write16)(Context* ctx, uint32_t address, uint16_t value);
    void (*write32)(Context* ctx, uint32_t address, uint32_t value);
    /* Runs one instruction that the recompiler left to the interpreter. When it branches or fails,
     * the host sets exit and r[15]. */
    void (*interpret)(Context* ctx, uint32_t address, uint32_t opcode);
    /* The code that runs from an address (bit 0 set for Thumb), or null. */
    Code (*lookup)(Context* ctx, uint32_t address);
    /* Runs a system call; r[15] already holds the address after it, and the code goes on there.
     * A host with more to do first sets exit to EXIT_UNWIND. One that runs the call in its own loop
     * sets exit to EXIT_SVC and svc to the number. */
    void (*svc)(Context* ctx, uint32_t number);
} Host;

/* Why the code handed control back. */
enum {
    EXIT_NONE,   /* it returned normally */
    EXIT_SVC,    /* a system call is left for later: svc has its number, r15 the address after it */
    EXIT_BUDGET, /* the budget ran out; r15 says where to resume */
    EXIT_UNWIND  /* anything else; the host carries on from r15 */
};

/* The guest processor's state and the links to the host. It belongs to the calling thread. */
struct Context {
    uint32_t r[16];
    uint8_t n, z, c, v, q; /* the flags, each 0 or 1 */
    uint8_t thumb;
    uint8_t ge;        /* the four GE flags, in bits 0 to 3 */
    uint8_t exclusive; /* 1 when a load-exclusive marked exclusive_address */
    /* Instructions the code may still run. A charge that would make it negative is not taken. */
    int32_t budget;
    uint32_t exit;
    uint32_t svc;   /* the system call left for later with EXIT_SVC */
    uint32_t depth; /* used by code of versions before 6; the host zeroes it before each call */
    uint32_t exclusive_address;
    uint32_t tls; /* the read-only thread id register */

    /* A host pointer for each 4 KiB guest page, null where the host handles the access. The host
     * takes pages away, or changes these two pointers, only in interpret, lookup and svc. */
    uint8_t* const* read_pages;
    uint8_t* const* write_pages;
    uint32_t* vfp; /* s0 to s31 as bits; dN is s2N (low word) and s2N+1 */
    uint32_t* fpscr;
    const Host* host;
    void* user;            /* the host's own link; generated code never reads it */
    uintptr_t stack_limit; /* a function entered with the C stack below this unwinds */

    /* From version 7: the code answers GetSystemTick itself, but only at tick_at and only while
     * budget > tick_floor. A host that never sets tick_at gets every one through svc. */
    uint64_t tick_end;  /* the tick at which the budget reaches 0; now is tick_end - budget */
    uint64_t tick_last; /* the tick of the last call the code answered, before its cost */
    int32_t tick_floor;
    int32_t tick_cost; /* the budget that each answer costs */
    uint32_t tick_at;  /* the address after the svc instruction, bit 0 set for Thumb */
    uint32_t ticks;    /* how many the code answered */

    /* From version 8: the host may lend the code one mutex. While budget > held_floor,
     * WaitSynchronizationN on that handle alone, at wait_at, takes it once more, and ReleaseMutex
     * at release_at drops it once. A host that lends nothing sets held_floor to INT32_MAX. */
    uint32_t wait_at;
    uint32_t release_at;
    uint32_t held;    /* the mutex's handle */
    uint32_t holding; /* how many times the thread holds it */
    int32_t held_floor;

    /* Every call the code answered itself, ticks too, logs the address after it (bit 0 set for
     * Thumb). The latest is at (done - 1) % RECOMP_TRAIL. */
    uint32_t done;
    uint32_t trail[RECOMP_TRAIL];
};

/* A place where code can be entered: a guest address, or an offset from a module's load address,
 * with bit 0 set for Thumb. Tables of entries ascend by address. */
typedef struct Entry {
    uint32_t address;
    Code code;
} Entry;

/* The code of a relocatable module. */
typedef struct Module {
    const char* name;
    uint32_t* base; /* the host writes the load address here; the code reads it on entry */
    uint32_t size;  /* the end of the module's code, as an offset */
    uint32_t count;
    const Entry* entries;
} Module;

/* Guest code from start up to end, with the 64-bit FNV-1a hash of its bytes. A unit's pieces ascend
 * and never overlap. They are cut wherever a function starts or ends, so every byte is hashed once,
 * however many functions share it. */
typedef struct Piece {
    uint32_t start, end;
    uint64_t hash;
} Piece;

/* The unit's pieces from first up to end. */
typedef struct Run {
    uint32_t first, end;
} Run;

/* What the function at start was made from: count runs, from the unit's runs[first] on. */
typedef struct Origin {
    uint32_t first, count, start;
} Origin;

/* What the code of one unit (the executable, or a module) was made from. A host that finds a
 * function's guest code changed sets its stale flag and writes NO_START into its starts slot.
 * From then on, entering the function hands the host the address instead of running it. */
typedef struct Origins {
    uint32_t count; /* of functions */
    uint32_t piece_count;
    const Piece* pieces;
    const Origin* functions;
    const Run* runs;
    const uint32_t* owners; /* for each entry of the unit, the index of the function that runs it */
    uint8_t* stale;         /* for each function */
    uint32_t* starts;       /* for each function, what it compares r15 with on the way in */
} Origins;

/* The owner of an entry that runs hand-written code. */
#define NO_ORIGIN 0xFFFFFFFFu

/* A start that no code has: odd and past everything. */
#define NO_START 0xFFFFFFFFu
