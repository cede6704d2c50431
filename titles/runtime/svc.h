// The console's system calls. Times are in nanoseconds; a time-out of 0 only looks, and FOREVER never ends.
#pragma once

#include "runtime.h"

typedef u32 Handle;
/// 0 is success; failures have the top bit set.
typedef u32 Result;

#define CURRENT_THREAD 0xFFFF8000u
#define CURRENT_PROCESS 0xFFFF8001u

#define RESULT_TIMED_OUT 0x09401BFEu
#define FOREVER (-1ll)
#define MICROSECONDS(count) ((count)*1000ll)
#define MILLISECONDS(count) ((count)*1000000ll)
#define TICKS_PER_SECOND 268111856u

typedef enum { RESET_ONE_SHOT, RESET_STICKY, RESET_PULSE } ResetType;

typedef enum {
    ARBITRATE_SIGNAL,
    ARBITRATE_WAIT_IF_LESS,
    ARBITRATE_DECREMENT_AND_WAIT_IF_LESS,
    ARBITRATE_WAIT_IF_LESS_TIMED,
    ARBITRATE_DECREMENT_AND_WAIT_IF_LESS_TIMED,
} Arbitration;

enum { MEMORY_FREE = 1, MEMORY_RESERVE, MEMORY_ALLOCATE, MEMORY_MAP, MEMORY_UNMAP, MEMORY_PROTECT };
/// Added to MEMORY_ALLOCATE, for memory that the GPU and the sound processor can reach.
enum { MEMORY_LINEAR = 0x10000 };
enum { PERMIT_READ = 1, PERMIT_WRITE = 2, PERMIT_READ_WRITE = 3, PERMIT_EXECUTE = 4 };

typedef struct {
    u32 base, size, permissions, state;
} MemoryInfo;

// Memory.
Result svc_control_memory(u32* address_out, u32 operation, u32 address, u32 source, u32 size,
                          u32 permissions);
Result svc_query_memory(MemoryInfo* info, u32 address);
/// With address 0 the kernel finds the pages.
Result svc_create_memory_block(Handle* block, u32 address, u32 size);
Result svc_map_memory_block(Handle block, u32 address, u32 permissions);
Result svc_unmap_memory_block(Handle block, u32 address);

// Threads. A thread also ends by returning from its entry function.
Result svc_create_thread(Handle* thread, void (*entry)(u32), u32 argument, void* stack_top, u32 priority,
                         i32 processor);
_Noreturn void svc_exit_thread(void);
/// 0 yields.
void svc_sleep_thread(i64 time);
Result svc_get_thread_priority(u32* priority, Handle thread);
Result svc_set_thread_priority(Handle thread, u32 priority);
Result svc_get_thread_id(u32* id, Handle thread);
u32 svc_get_current_processor_number(void);

// Objects to wait for.
Result svc_create_mutex(Handle* mutex, bool locked);
Result svc_release_mutex(Handle mutex);
Result svc_create_semaphore(Handle* semaphore, i32 count, i32 maximum);
Result svc_release_semaphore(i32* count_before, Handle semaphore, i32 count);
Result svc_create_event(Handle* event, ResetType reset_type);
Result svc_signal_event(Handle event);
Result svc_clear_event(Handle event);
Result svc_create_timer(Handle* timer, ResetType reset_type);
Result svc_set_timer(Handle timer, i64 first, i64 interval);
Result svc_cancel_timer(Handle timer);
Result svc_clear_timer(Handle timer);
Result svc_create_address_arbiter(Handle* arbiter);
Result svc_arbitrate_address(Handle arbiter, volatile i32* word, Arbitration type, i32 value, i64 timeout);
Result svc_wait_synchronization(Handle object, i64 timeout);
/// `index` is that of the object which ended the wait; it is left alone when none did.
Result svc_wait_synchronization_n(u32* index, const Handle* objects, u32 count, bool wait_all, i64 timeout);

// Handles and requests; ipc.h builds on the last two.
Result svc_close_handle(Handle handle);
Result svc_duplicate_handle(Handle* copy, Handle original);
Result svc_connect_to_port(Handle* port, const char* name);
Result svc_send_sync_request(Handle session);

// The process.
_Noreturn void svc_exit_process(void);
_Noreturn void svc_break(u32 reason);
void svc_output_debug_string(const char* text, size_t size);
u64 svc_get_system_tick(void);
Result svc_get_system_info(u64* value, u32 type, u32 parameter);
Result svc_get_process_info(u64* value, Handle process, u32 type);
Result svc_get_process_id(u32* id, Handle process);
Result svc_get_resource_limit(Handle* limits, Handle process);
Result svc_get_resource_limit_limit_values(u64* values, Handle limits, const u32* names, u32 count);
Result svc_get_resource_limit_current_values(u64* values, Handle limits, const u32* names, u32 count);

/// Prints what failed and breaks, unless the result is a success.
void must(Result result, const char* what);

/// Zeroed, readable and writable, and rounded up to whole pages. Breaks when there is no room.
void* allocate_linear(u32 size);
void* allocate_heap(u32 size);
