/*
 * Wraps the kernel's system calls as C functions, and builds must and the two allocators on them.
 * Each wrapper names the registers its call expects, the SVC macro loads them and gives back all
 * six as the call left them, and answer or wide_answer splits these into a result and a value.
 * Wrappers return the result for the caller to judge; must is the way to stop the title on a
 * failure.
 */
#include "svc.h"

// The members stand in register order, so in SVC a named register can be followed by plain values
// for the next ones, and those left out are 0. The macro fills this before it binds any register,
// since evaluating an argument such as low(time) could otherwise disturb registers already set.
typedef struct {
    u32 r0, r1, r2, r3, r4, r5;
} Registers;

/// Makes the call with the named register and those after it set to the arguments, and gives the registers as
/// it left them.
#define SVC(number, ...)                                                                                     \
    ({                                                                                                       \
        const Registers in = {__VA_ARGS__};                                                                  \
        register u32 r0 __asm__("r0") = in.r0, r1 __asm__("r1") = in.r1, r2 __asm__("r2") = in.r2;           \
        register u32 r3 __asm__("r3") = in.r3, r4 __asm__("r4") = in.r4, r5 __asm__("r5") = in.r5;           \
        __asm__ volatile("svc " #number                                                                      \
                         : "+r"(r0), "+r"(r1), "+r"(r2), "+r"(r3), "+r"(r4), "+r"(r5)                        \
                         :                                                                                   \
                         : "r12", "memory");                                                                 \
        (Registers){r0, r1, r2, r3, r4, r5};                                                                 \
    })

static u32 low(i64 value) {
    return (u32)value;
}

static u32 high(i64 value) {
    return (u32)((u64)value >> 32);
}

/// Most calls answer with a result in r0 and, when that is 0, a value in r1 or in r2:r1.
static Result answer(Registers out, u32* value) {
    // On any other result the caller's variable stays as it was.
    if (out.r0 == 0) *value = out.r1;
    return out.r0;
}

static Result wide_answer(Registers out, u64* value) {
    if (out.r0 == 0) *value = (u64)out.r2 << 32 | out.r1;
    return out.r0;
}

Result svc_control_memory(u32* address_out, u32 operation, u32 address, u32 source, u32 size,
                          u32 permissions) {
    return answer(SVC(0x01, .r0 = operation, address, source, size, permissions), address_out);
}

Result svc_query_memory(MemoryInfo* info, u32 address) {
    // The address goes in r2, and the description comes back in r1 to r4, which is why this does
    // not go through `answer`.
    const Registers out = SVC(0x02, .r2 = address);
    *info = (MemoryInfo){out.r1, out.r2, out.r3, out.r4};
    return out.r0;
}

Result svc_create_memory_block(Handle* block, u32 address, u32 size) {
    // The permissions in r3 are fixed to reading and writing, while r0 is left at 0.
    return answer(SVC(0x1E, .r1 = address, size, PERMIT_READ_WRITE), block);
}

Result svc_map_memory_block(Handle block, u32 address, u32 permissions) {
    return SVC(0x1F, .r0 = block, address, permissions).r0;
}

Result svc_unmap_memory_block(Handle block, u32 address) {
    return SVC(0x20, .r0 = block, address).r0;
}

Result svc_create_thread(Handle* thread, void (*entry)(u32), u32 argument, void* stack_top, u32 priority,
                         i32 processor) {
    return answer(SVC(0x08, .r0 = priority, (u32)entry, argument, (u32)stack_top, processor), thread);
}

void svc_exit_thread(void) {
    // The loop assures the compiler that control does not come back from here.
    for (;;) SVC(0x09, .r0 = 0);
}

void svc_sleep_thread(i64 time) {
    SVC(0x0A, .r0 = low(time), high(time));
}

Result svc_get_thread_priority(u32* priority, Handle thread) {
    return answer(SVC(0x0B, .r1 = thread), priority);
}

Result svc_set_thread_priority(Handle thread, u32 priority) {
    return SVC(0x0C, .r0 = thread, priority).r0;
}

Result svc_get_thread_id(u32* id, Handle thread) {
    return answer(SVC(0x37, .r1 = thread), id);
}

u32 svc_get_current_processor_number(void) {
    // This call answers with the number itself in r0, not with a result.
    return SVC(0x11, .r0 = 0).r0;
}

Result svc_create_mutex(Handle* mutex, bool locked) {
    return answer(SVC(0x13, .r1 = locked), mutex);
}

Result svc_release_mutex(Handle mutex) {
    return SVC(0x14, .r0 = mutex).r0;
}

Result svc_create_semaphore(Handle* semaphore, i32 count, i32 maximum) {
    return answer(SVC(0x15, .r1 = count, maximum), semaphore);
}

Result svc_release_semaphore(i32* count_before, Handle semaphore, i32 count) {
    // The count from before the release comes back in r1 like any other value; the cast only
    // changes its signedness.
    return answer(SVC(0x16, .r1 = semaphore, count), (u32*)count_before);
}

Result svc_create_event(Handle* event, ResetType reset_type) {
    return answer(SVC(0x17, .r1 = reset_type), event);
}

Result svc_signal_event(Handle event) {
    return SVC(0x18, .r0 = event).r0;
}

Result svc_clear_event(Handle event) {
    return SVC(0x19, .r0 = event).r0;
}

Result svc_create_timer(Handle* timer, ResetType reset_type) {
    return answer(SVC(0x1A, .r1 = reset_type), timer);
}

Result svc_set_timer(Handle timer, i64 first, i64 interval) {
    // The interval's halves lie apart, in r1 and r4, around the first delay in r2 and r3. Swapping
    // arguments here would still compile, as all are plain words.
    return SVC(0x1B, .r0 = timer, low(interval), low(first), high(first), high(interval)).r0;
}

Result svc_cancel_timer(Handle timer) {
    return SVC(0x1C, .r0 = timer).r0;
}

Result svc_clear_timer(Handle timer) {
    return SVC(0x1D, .r0 = timer).r0;
}

Result svc_create_address_arbiter(Handle* arbiter) {
    return answer(SVC(0x21, .r0 = 0), arbiter);
}

Result svc_arbitrate_address(Handle arbiter, volatile i32* word, Arbitration type, i32 value, i64 timeout) {
    return SVC(0x22, .r0 = arbiter, (u32)word, type, value, low(timeout), high(timeout)).r0;
}

Result svc_wait_synchronization(Handle object, i64 timeout) {
    // The 64-bit timeout sits in r2 and r3, so r1 is skipped and goes in as 0.
    return SVC(0x24, .r0 = object, .r2 = low(timeout), high(timeout)).r0;
}

Result svc_wait_synchronization_n(u32* index, const Handle* objects, u32 count, bool wait_all, i64 timeout) {
    // Here the timeout is split between r0 and r4, with the list, its length and the mode in
    // between. The index is stored only when the result is 0, so after a timeout it must not be
    // used.
    return answer(SVC(0x25, .r0 = low(timeout), (u32)objects, count, wait_all, high(timeout)), index);
}

Result svc_close_handle(Handle handle) {
    return SVC(0x23, .r0 = handle).r0;
}

Result svc_duplicate_handle(Handle* copy, Handle original) {
    return answer(SVC(0x27, .r1 = original), copy);
}

Result svc_connect_to_port(Handle* port, const char* name) {
    return answer(SVC(0x2D, .r1 = (u32)name), port);
}

Result svc_send_sync_request(Handle session) {
    return SVC(0x32, .r0 = session).r0;
}

void svc_exit_process(void) {
    for (;;) SVC(0x03, .r0 = 0);
}

void svc_break(u32 reason) {
    // Like the exits, this does not return, so code after a failed check is never reached.
    for (;;) SVC(0x3C, .r0 = reason);
}

void svc_output_debug_string(const char* text, size_t size) {
    // The size is passed along, so the text needs no terminator.
    SVC(0x3D, .r0 = (u32)text, size);
}

u64 svc_get_system_tick(void) {
    const Registers out = SVC(0x28, .r0 = 0);
    // No result here either: r0 holds the low half and r1 the high one, so r0 = 5 and r1 = 1 make
    // 0x100000005.
    return (u64)out.r1 << 32 | out.r0;
}

Result svc_get_system_info(u64* value, u32 type, u32 parameter) {
    return wide_answer(SVC(0x2A, .r1 = type, parameter), value);
}

Result svc_get_process_info(u64* value, Handle process, u32 type) {
    return wide_answer(SVC(0x2B, .r1 = process, type), value);
}

Result svc_get_process_id(u32* id, Handle process) {
    return answer(SVC(0x35, .r1 = process), id);
}

Result svc_get_resource_limit(Handle* limits, Handle process) {
    return answer(SVC(0x38, .r1 = process), limits);
}

Result svc_get_resource_limit_limit_values(u64* values, Handle limits, const u32* names, u32 count) {
    // The kernel gets the address of `values` and fills the array itself, so it needs room for
    // `count` entries, one for each name.
    return SVC(0x39, .r0 = (u32)values, limits, (u32)names, count).r0;
}

Result svc_get_resource_limit_current_values(u64* values, Handle limits, const u32* names, u32 count) {
    return SVC(0x3A, .r0 = (u32)values, limits, (u32)names, count).r0;
}

void must(Result result, const char* what) {
    // Only a set top bit counts as failure: 0x80000001 is negative as an i32 and breaks, while a
    // positive result passes. As `answer` stores a value only for 0, such a result can pass here
    // with the value unset.
    if ((i32)result >= 0) return;
    print("%s failed with %08X", what, result);
    svc_break(0);
}

static void* allocate(u32 operation, u32 size) {
    u32 address = 0;
    // Sizes are rounded up to whole pages of 0x1000 bytes: 1 becomes 0x1000, and 0x1001 becomes
    // 0x2000.
    must(svc_control_memory(&address, operation, 0, 0, (size + 0xFFF) & ~0xFFFu, PERMIT_READ_WRITE),
         "allocating");
    return (void*)address;
}

void* allocate_linear(u32 size) {
    // Buffers for the GPU or the sound processor belong here, since their physical address can be
    // worked out from the linear one; allocate_heap gives no such memory.
    return allocate(MEMORY_ALLOCATE | MEMORY_LINEAR, size);
}

void* allocate_heap(u32 size) {
    return allocate(MEMORY_ALLOCATE, size);
}
