#include "base/dynamic_library.h"

#ifdef _WIN32
#include <windows.h>
#else
#include <dlfcn.h>
#include <elf.h>
#endif

#include "base/bytes.h"
#include "base/file_map.h"
#include "base/system_error.h"

namespace base {
namespace {

std::filesystem::path full_path(const std::filesystem::path& path) {
    std::error_code failure;
    std::filesystem::path full = std::filesystem::absolute(path, failure);
    return failure ? path : full;
}

} // namespace

#ifdef _WIN32

Result<DynamicLibrary> DynamicLibrary::open(const std::filesystem::path& path) {
    DWORD mode_before = 0;
    SetThreadErrorMode(SEM_FAILCRITICALERRORS, &mode_before);
    HMODULE loaded = LoadLibraryExW(full_path(path).c_str(), nullptr, 0);
    const Error reason = last_system_error();
    SetThreadErrorMode(mode_before, nullptr);
    if (!loaded) return fail("LoadLibraryExW failed, {}", reason);
    return DynamicLibrary(loaded);
}

Result<void*> DynamicLibrary::symbol(const char* name) const {
    const FARPROC address = GetProcAddress(static_cast<HMODULE>(handle.get()), name);
    if (!address) return fail("GetProcAddress failed for {}", name);
    return reinterpret_cast<void*>(address);
}

void DynamicLibrary::Unloader::operator()(void* library) const {
    FreeLibrary(static_cast<HMODULE>(library));
}

#else

namespace {

/// The system's loader does not check that the file holds all its segments, and crashes when one is missing.
bool is_cut_short(const std::filesystem::path& path) {
    const Result<FileMap> file = FileMap::open(path);
    if (!file || !text_of(file->bytes()).starts_with(ELFMAG)) return false;

    ByteReader reader(file->bytes());
    const auto header = reader.at<Elf64_Ehdr>(0);
    if (header.e_ident[EI_CLASS] != ELFCLASS64) return false;
    for (u32 i = 0; i < header.e_phnum; ++i) {
        const auto segment = reader.at<Elf64_Phdr>(header.e_phoff + i * sizeof(Elf64_Phdr));
        if (segment.p_type == PT_LOAD) reader.bytes_at(segment.p_offset, segment.p_filesz);
    }
    return !reader.ok();
}

} // namespace

Result<DynamicLibrary> DynamicLibrary::open(const std::filesystem::path& path) {
    if (is_cut_short(path)) return fail("dlopen failed, the file is cut short");
    void* loaded = dlopen(full_path(path).c_str(), RTLD_NOW | RTLD_LOCAL);
    if (!loaded) return fail("dlopen failed, {}", dlerror());
    return DynamicLibrary(loaded);
}

Result<void*> DynamicLibrary::symbol(const char* name) const {
    void* address = dlsym(handle.get(), name);
    if (!address) return fail("dlsym failed for {}", name);
    return address;
}

void DynamicLibrary::Unloader::operator()(void* library) const {
    dlclose(library);
}

#endif

} // namespace base
