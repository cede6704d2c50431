#ifndef _WIN32

#include <signal.h>
#include <sys/mman.h>
#include <unistd.h>

#include "base/file_view.h"
#include "base/system_error.h"

namespace base::file_view {
namespace {

struct sigaction handler_before {};

void on_bus_error(int number, siginfo_t* info, void*) {
    const uintptr_t page = align_down(reinterpret_cast<uintptr_t>(info->si_addr), page_size);
    if (info->si_code == BUS_ADRERR && survive_lost_page(page)) return;
    // A faulting instruction runs again after the return, and then meets the handler that was there before
    // ours.
    sigaction(number, &handler_before, nullptr);
    if (info->si_code <= 0) raise(number);
}

bool replace(Range pages, int flags, int file) {
    void* const start = reinterpret_cast<void*>(pages.start);
    return mmap(start, pages.end - pages.start, PROT_READ, MAP_PRIVATE | MAP_FIXED | flags, file, 0) == start;
}

} // namespace

Result<Range> open(std::FILE* file, size_t size) {
    void* const start = mmap(nullptr, size, PROT_READ, MAP_PRIVATE, fileno(file), 0);
    if (start == MAP_FAILED) return last_system_error();
    return Range{reinterpret_cast<uintptr_t>(start), reinterpret_cast<uintptr_t>(start) + size};
}

void close(Range view) {
    munmap(reinterpret_cast<void*>(view.start), view.end - view.start);
}

void watch_for_lost_pages() {
    struct sigaction action {};
    action.sa_sigaction = on_bus_error;
    action.sa_flags = SA_SIGINFO;
    struct sigaction before {};
    sigaction(SIGBUS, &action, &before);
    if (before.sa_sigaction != on_bus_error) handler_before = before;
}

bool put_zeros(Range, uintptr_t page) {
    return replace({page, page + page_size}, MAP_ANONYMOUS, -1);
}

void take_zeros_back(Range pages) {
    const int empty_file = memfd_create("lost pages", MFD_CLOEXEC);
    if (empty_file < 0) return;
    replace(pages, 0, empty_file);
    ::close(empty_file);
}

} // namespace base::file_view

#endif
