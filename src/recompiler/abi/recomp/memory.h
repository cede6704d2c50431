/* Guest memory: a page table serves most accesses, the host's callbacks take the rest.
 * Guest and host are both little-endian, and no access needs alignment. */

/* A generated function redefines these to locals. Otherwise every store, which could point
 * anywhere, would make the compiler load the tables from the context again. */
#define READ_PAGES(c) ((c)->read_pages)
#define WRITE_PAGES(c) ((c)->write_pages)

/* Raw copies through a host pointer. */
static ALWAYS_INLINE uint16_t load16(const uint8_t* from) {
    uint16_t value;
    memcpy(&value, from, 2);
    return value;
}

static ALWAYS_INLINE uint32_t load32(const uint8_t* from) {
    uint32_t value;
    memcpy(&value, from, 4);
    return value;
}

static ALWAYS_INLINE void store16(uint8_t* to, uint16_t value) {
    memcpy(to, &value, 2);
}

static ALWAYS_INLINE void store32(uint8_t* to, uint32_t value) {
    memcpy(to, &value, 4);
}

/* Accesses through a given table. One that crosses the end of its page always goes to the host. */
static ALWAYS_INLINE uint8_t mem_read8_in(Context* ctx, uint8_t* const* pages, uint32_t address) {
    const uint8_t* page = pages[address >> 12];
    if (LIKELY(page)) return page[address & 0xFFF];
    return ctx->host->read8(ctx, address);
}

static ALWAYS_INLINE uint16_t mem_read16_in(Context* ctx, uint8_t* const* pages, uint32_t address) {
    const uint8_t* page = pages[address >> 12];
    uint32_t offset = address & 0xFFF;
    if (LIKELY(page) && LIKELY(offset <= 0xFFE)) return load16(page + offset);
    return ctx->host->read16(ctx, address);
}

static ALWAYS_INLINE uint32_t mem_read32_in(Context* ctx, uint8_t* const* pages, uint32_t address) {
    const uint8_t* page = pages[address >> 12];
    uint32_t offset = address & 0xFFF;
    if (LIKELY(page) && LIKELY(offset <= 0xFFC)) return load32(page + offset);
    return ctx->host->read32(ctx, address);
}

static ALWAYS_INLINE void mem_write8_in(Context* ctx, uint8_t* const* pages, uint32_t address,
                                        uint8_t value) {
    uint8_t* page = pages[address >> 12];
    if (LIKELY(page))
        page[address & 0xFFF] = value;
    else
        ctx->host->write8(ctx, address, value);
}

static ALWAYS_INLINE void mem_write16_in(Context* ctx, uint8_t* const* pages, uint32_t address,
                                         uint16_t value) {
    uint8_t* page = pages[address >> 12];
    uint32_t offset = address & 0xFFF;
    if (LIKELY(page) && LIKELY(offset <= 0xFFE))
        store16(page + offset, value);
    else
        ctx->host->write16(ctx, address, value);
}

static ALWAYS_INLINE void mem_write32_in(Context* ctx, uint8_t* const* pages, uint32_t address,
                                         uint32_t value) {
    uint8_t* page = pages[address >> 12];
    uint32_t offset = address & 0xFFF;
    if (LIKELY(page) && LIKELY(offset <= 0xFFC))
        store32(page + offset, value);
    else
        ctx->host->write32(ctx, address, value);
}

/* A pointer to 1 to 4096 bytes at an address, or null when they do not lie on one reachable page.
 * The two tests stay apart: joined, compilers make a flag-setting sequence of them. */
static ALWAYS_INLINE uint8_t* mem_span_in(uint8_t* const* pages, uint32_t address, uint32_t bytes) {
    uint8_t* page = pages[address >> 12];
    size_t offset = address & 0xFFF;
    if (UNLIKELY(offset > 0x1000 - bytes)) return 0;
    if (UNLIKELY(!page)) return 0;
    return page + offset;
}

#define mem_read8(c, address) mem_read8_in(c, READ_PAGES(c), address)
#define mem_read16(c, address) mem_read16_in(c, READ_PAGES(c), address)
#define mem_read32(c, address) mem_read32_in(c, READ_PAGES(c), address)
#define mem_write8(c, address, value) mem_write8_in(c, WRITE_PAGES(c), address, value)
#define mem_write16(c, address, value) mem_write16_in(c, WRITE_PAGES(c), address, value)
#define mem_write32(c, address, value) mem_write32_in(c, WRITE_PAGES(c), address, value)
#define mem_read_span(c, address, bytes) ((const uint8_t*)mem_span_in(READ_PAGES(c), address, bytes))
#define mem_write_span(c, address, bytes) mem_span_in(WRITE_PAGES(c), address, bytes)

/* The ordinary accesses once more, out of line: spans seldom miss, and would carry a copy for each use. */
static NEVER_INLINE uint8_t span_missed_read8(Context* ctx, uint32_t address) {
    return mem_read8(ctx, address);
}

static NEVER_INLINE uint16_t span_missed_read16(Context* ctx, uint32_t address) {
    return mem_read16(ctx, address);
}

static NEVER_INLINE uint32_t span_missed_read32(Context* ctx, uint32_t address) {
    return mem_read32(ctx, address);
}

static NEVER_INLINE void span_missed_write8(Context* ctx, uint32_t address, uint8_t value) {
    mem_write8(ctx, address, value);
}

static NEVER_INLINE void span_missed_write16(Context* ctx, uint32_t address, uint16_t value) {
    mem_write16(ctx, address, value);
}

static NEVER_INLINE void span_missed_write32(Context* ctx, uint32_t address, uint32_t value) {
    mem_write32(ctx, address, value);
}

/* One look serves several accesses off one register, each delta bytes into the span. It is made
 * where the register holds their shared value, in a stretch in which the host takes no pages away.
 * When it finds nothing, each access goes its own way, and only then is its address evaluated.
 * So a span changes how fast an access is, never which accesses reach the host. */
#define SPAN_READ8(span, delta, address) (LIKELY(span) ? (span)[delta] : span_missed_read8(ctx, address))
#define SPAN_READ16(span, delta, address)                                                                    \
    (LIKELY(span) ? load16((span) + (delta)) : span_missed_read16(ctx, address))
#define SPAN_READ32(span, delta, address)                                                                    \
    (LIKELY(span) ? load32((span) + (delta)) : span_missed_read32(ctx, address))

#define SPAN_WRITE8(span, delta, address, value)                                                             \
    do {                                                                                                     \
        if (LIKELY(span))                                                                                    \
            (span)[delta] = (value);                                                                         \
        else                                                                                                 \
            span_missed_write8(ctx, address, value);                                                         \
    } while (0)

#define SPAN_WRITE16(span, delta, address, value)                                                            \
    do {                                                                                                     \
        if (LIKELY(span))                                                                                    \
            store16((span) + (delta), value);                                                                \
        else                                                                                                 \
            span_missed_write16(ctx, address, value);                                                        \
    } while (0)

#define SPAN_WRITE32(span, delta, address, value)                                                            \
    do {                                                                                                     \
        if (LIKELY(span))                                                                                    \
            store32((span) + (delta), value);                                                                \
        else                                                                                                 \
            span_missed_write32(ctx, address, value);                                                        \
    } while (0)
