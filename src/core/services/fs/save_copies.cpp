/*
 * Lets a large file be copied or summed at the cost of the parts that changed. change() notes the
 * 64 KiB parts that a write touches; copy() brings just those up to date in a ready copy and
 * renames it into place, and sum_of() hashes just those again. prepare() refills the ready copies,
 * partly from old versions that reuse() hands over. One mutex guards what is known of the files,
 * but it is let go during slow work, so entries are looked up anew afterwards. A file whose size
 * or time no longer fits its stamp is forgotten and handled as a whole.
 */
#include "core/services/fs/save_copies.h"

#include <algorithm>
#include <array>
#include <bit>
#include <utility>

#include "base/city_hash.h"
#include "base/files.h"
#include "base/system_error.h"
#include "fs/region.h"

namespace core {

namespace {

using Path = std::filesystem::path;

/// Smaller files are copied in a millisecond.
constexpr u64 large_size = 1 << 20;
// Part numbers are offsets divided by this: byte 70000 lies in part 1.
constexpr size_t part_size = 0x10000;
/// More are a millisecond's work.
constexpr size_t most_changed_parts = 16;
// Ready and former copies of one file together.
constexpr size_t most_copies = 4;
using Part = std::array<u8, part_size>;

// Turning the sum before each step makes the order count: the sums 1, 2 give 0, but 2, 1 give 5.
u64 joined(std::span<const u64> sums) {
    u64 sum = 0;
    for (const u64 part : sums) sum = std::rotl(sum, 1) ^ part;
    return sum;
}

/// Part by part, for mapping a file that has just been written costs far more than reading it.
base::Result<std::vector<u64>> sums_of_parts(std::FILE* file, auto&& look_at) {
    std::vector<u64> sums;
    Part part;
    // The last part may be short, and its sum covers only the bytes read. Zero means the end or an
    // error, which ferror() tells apart below.
    while (const size_t size = std::fread(part.data(), 1, part.size(), file)) {
        const auto bytes = std::span(part).first(size);
        TRY(look_at(bytes));
        sums.push_back(base::city_hash64(bytes));
    }
    if (std::ferror(file)) return base::last_c_library_error();
    return sums;
}

/// Writes only what differs, and gives the file's sums.
base::Result<std::vector<u64>> bring_up_to_date(const Path& copy, const Path& file,
                                                const std::stop_token& stop) {
    const auto from = base::open_movable_file(file);
    TRY(from);
    // "r+b" opens only what exists, and keeps its contents, which are needed for the comparison.
    if (!base::is_file(copy)) TRY(base::write_file(copy, ""));
    auto to = base::open_file(copy, "r+b");
    TRY(to);

    u64 offset = 0;
    const auto take_over = [&](std::span<const u8> bytes) -> base::Result<void> {
        // Asked once for each part, so a stop waits for no more than 64 KiB.
        if (stop.stop_requested()) return base::fail("nobody needs it any more");
        Part former;
        std::FILE* const target = to->get();
        // A copy that ends too early counts as different.
        const bool same = base::seek_file(target, offset) &&
                          std::fread(former.data(), 1, bytes.size(), target) == bytes.size() &&
                          std::ranges::equal(bytes, std::span(former).first(bytes.size()));
        // The reading has moved the position, and C demands a seek between reading and writing the
        // same stream.
        if (!same && (!base::seek_file(target, offset) ||
                      std::fwrite(bytes.data(), 1, bytes.size(), target) != bytes.size()))
            return base::last_c_library_error();
        offset += bytes.size();
        return {};
    };
    auto sums = sums_of_parts(from->get(), take_over);
    TRY(sums);
    // Buffered bytes may fail to be written only now, so this comes before the copy counts as
    // good.
    if (std::fflush(to->get()) != 0) return base::last_c_library_error();
    to->reset();
    // `offset` has grown to the length of the source. A former version that was longer loses its
    // tail here.
    TRY(base::set_file_size(copy, offset));
    return sums;
}

/// A disk that is nearly full needs its room for the saves themselves.
bool has_room_for_copies(const Path& folder) {
    constexpr u64 least = 1 << 30;
    std::error_code unknown;
    // After an error `available` is the largest number there is, so the comparison alone would say
    // yes.
    return std::filesystem::space(folder, unknown).available >= least && !unknown;
}

} // namespace

bool is_large(const Path& file) {
    return base::size_of_file(file).value_or(0) >= large_size;
}

std::string sum_of_file(const Path& file) {
    const auto opened = base::open_file(file, "rb");
    if (!opened) return "?";
    // Parts are cut and joined as in sum_of(), so a file has the same sum whether it is known or
    // not.
    const auto sums = sums_of_parts(opened->get(), [](auto) { return base::Result<void>(); });
    return sums ? fmt::format("{:016X}", joined(*sums)) : "?";
}

SaveCopies::~SaveCopies() {
    // Otherwise it may be another console's.
    if (!has_folder) return;
    std::ignore = base::remove_tree(folder);
    std::error_code not_empty;
    // Goes only if it is empty.
    std::filesystem::remove(folder.parent_path(), not_empty);
}

std::optional<SaveCopies::Stamp> SaveCopies::stamp_of(const Path& file) {
    const auto size = base::size_of_file(file);
    const auto time = base::time_of_last_write(file);
    return size && time ? std::optional(Stamp{*size, *time}) : std::nullopt;
}

/// Nothing for a file that is not as the title left it.
SaveCopies::LargeFile* SaveCopies::find(const Path& file) {
    const auto found = large_files.find(file);
    if (found == large_files.end()) return nullptr;
    // Also false for a file that has gone, as it has no stamp. The pointer is good only while the
    // caller holds the mutex.
    if (stamp_of(file) == found->second.stamp) return &found->second;
    large_files.erase(found);
    return nullptr;
}

/// With all that lies in it.
void SaveCopies::forget(const Path& entry) {
    std::erase_if(large_files, [&](const auto& file) {
        // Whole names are compared: "a/b" covers itself and "a/b/c", but not "a/bc".
        return std::ranges::mismatch(entry, file.first).in1 == entry.end();
    });
}

void SaveCopies::forget_all() {
    const std::lock_guard guard(mutex);
    large_files.clear();
}

base::Result<void> SaveCopies::copy(const Path& file, const Path& target) {
    const std::lock_guard guard(mutex);
    LargeFile* const large = find(file);
    if (!large || !use_ready_copy(*large, file, target)) {
        // Windows' C++ library copies over nothing.
        TRY(base::remove_tree(target));
        std::error_code code;
        std::filesystem::copy_file(file, target, code);
        TRY(base::result_of(code));
    }
    // It will stand in the file's place.
    if (large) large->stamp = stamp_of(target).value_or(Stamp{});
    return {};
}

bool SaveCopies::use_ready_copy(LargeFile& large, const Path& file, const Path& target) {
    if (large.ready.empty()) return false;
    // Taken off the list before anything can fail, so a half-changed copy is not used again.
    // prepare() later removes what is left of it.
    const Copy copy = std::move(large.ready.back());
    large.ready.pop_back();

    const auto from = base::open_file(file, "rb");
    auto to = base::open_file(copy.place, "r+b");
    if (!from || !to) return false;
    for (const u64 index : copy.changed_since) {
        Part part;
        const u64 offset = index * part_size;
        if (!base::seek_file(from->get(), offset) || !base::seek_file(to->get(), offset)) return false;
        // Short at the end of the file, and zero for a part that was cut off since, which then
        // writes nothing.
        const size_t size = std::fread(part.data(), 1, part.size(), from->get());
        if (std::fwrite(part.data(), 1, size, to->get()) != size) return false;
    }
    const bool written = std::fflush(to->get()) == 0;
    to->reset();
    // It may have been longer.
    return written && base::set_file_size(copy.place, large.stamp.size) &&
           base::rename_file(copy.place, target);
}

base::Result<void> SaveCopies::change(const Path& entry, std::optional<FilePart> part,
                                      const std::function<base::Result<void>()>& operation) {
    std::unique_lock guard(mutex);
    if (!part) forget(entry);
    // Which forgets a file that another program has changed.
    find(entry);
    // The operation may come back here, as a rename inside a change does, and would wait forever
    // for a mutex that this thread holds.
    guard.unlock();
    const auto changed = operation();

    guard.lock();
    const auto stamp = stamp_of(entry);
    // After this, an entry that is still found has both a part and a stamp, which the lines below
    // rely on.
    if (!changed || !part || !stamp) forget(entry);
    const auto found = large_files.find(entry);
    if (found == large_files.end()) return changed;
    LargeFile& large = found->second;
    const u64 end = std::min(fs::saturating_add(part->offset, part->size), stamp->size);
    // A write behind the former end also changes the gap before it. With 100000 bytes before and
    // 10 written at 300000, parts 1 to 4 have changed.
    for (u64 at = std::min(part->offset, large.stamp.size) / part_size; at * part_size < end; ++at) {
        large.changed_since.insert(at);
        for (Copy& copy : large.ready) copy.changed_since.insert(at);
        // The other thread may have read this part before the change or after it, so it counts as
        // changed either way.
        if (large.in_work) large.in_work->changed_since.insert(at);
    }
    large.stamp = *stamp;
    return changed;
}

base::Result<void> SaveCopies::rename(const Path& from, const Path& to) {
    const std::lock_guard guard(mutex);
    TRY(base::rename_file(from, to));
    // Taken out first, or forget() would drop it along with all that lay below the old name.
    auto renamed = large_files.extract(from);
    forget(from);
    forget(to);
    if (!renamed) return {};
    renamed.key() = to;
    // The other thread is still copying under the old name. It will find no entry there and give
    // up.
    renamed.mapped().in_work.reset();
    large_files.insert(std::move(renamed));
    return {};
}

std::string SaveCopies::sum_of(const Path& file) {
    const std::lock_guard guard(mutex);
    LargeFile* const large = find(file);
    if (!large) return sum_of_file(file);
    const auto opened = base::open_file(file, "rb");
    if (!opened) return "?";

    const size_t known = large->sums.size();
    // Rounded up, so 100000 bytes have two parts. A part that has grown is among the changed ones,
    // because change() starts at the former end.
    large->sums.resize((large->stamp.size + part_size - 1) / part_size);
    for (u64 index = 0; index < large->sums.size(); ++index) {
        if (index < known && !large->changed_since.contains(index)) continue;
        Part part;
        const bool found = base::seek_file(opened->get(), index * part_size);
        const size_t size = found ? std::fread(part.data(), 1, part.size(), opened->get()) : 0;
        large->sums[index] = base::city_hash64(std::span(part).first(size));
    }
    // The copies keep sets of their own, so they still know what they lack.
    large->changed_since.clear();
    return fmt::format("{:016X}", joined(large->sums));
}

void SaveCopies::reuse(const Path& file, const Path& former) {
    const std::lock_guard guard(mutex);
    const auto found = large_files.find(file);
    if (found == large_files.end()) return;
    LargeFile& large = found->second;
    if (large.ready.size() + large.former.size() >= most_copies) return;
    // A backup may be another name of the same file.
    std::error_code unknown;
    // Former versions are written over in place, which would change the backup too.
    if (std::filesystem::hard_link_count(former, unknown) != 1) return;
    const Path place = folder / fmt::to_string(++last_name);
    if (base::rename_file(former, place)) large.former.push_back(place);
}

void SaveCopies::prepare(const std::set<Path>& files, const std::stop_token& stop) {
    std::unique_lock guard(mutex);
    std::erase_if(large_files, [&](const auto& file) { return !files.contains(file.first); });
    guard.unlock();
    if (!files.empty()) {
        // Set before the folder is made, so the destructor also clears away one that is made only
        // in part.
        has_folder = true;
        if (!base::create_folders(folder)) return;
    }
    for (const Path& file : files) make_ready(file, stop);

    guard.lock();
    // Gathered under the mutex and after the last copy was finished, so none is in work. A copy
    // that the title takes from now on is still in this set, and is spared.
    std::set<Path> in_use;
    for (const auto& [file, large] : large_files) {
        in_use.insert(large.former.begin(), large.former.end());
        for (const Copy& copy : large.ready) in_use.insert(copy.place);
    }
    guard.unlock();
    for (const Path& copy : base::list_folder(folder).value_or({}))
        if (!in_use.contains(copy)) std::ignore = base::remove_tree(copy);
}

void SaveCopies::make_ready(const Path& file, const std::stop_token& stop) {
    while (const auto place = begin_copy(file)) {
        // Runs without the mutex. What the title changes meanwhile is collected in `in_work`, and
        // is brought over when the copy is used.
        auto sums = bring_up_to_date(*place, file, stop);
        const std::lock_guard guard(mutex);
        const auto found = large_files.find(file);
        if (found == large_files.end()) return;
        LargeFile& large = found->second;
        const auto copy = std::exchange(large.in_work, {});
        // No copy in work means that the entry was renamed or made anew meanwhile.
        if (!sums || !copy) return;
        large.ready.push_back(*copy);
        if (large.sums.empty()) large.sums = std::move(*sums);
    }
}

/// Where the next copy of the file goes, unless there are enough.
std::optional<std::filesystem::path> SaveCopies::begin_copy(const Path& file) {
    const std::lock_guard guard(mutex);
    const auto stamp = stamp_of(file);
    if (!stamp || !has_room_for_copies(folder)) {
        large_files.erase(file);
        return std::nullopt;
    }
    // The stamp has to be there before reading starts, or change() would find no entry in which to
    // note its parts.
    if (!find(file)) large_files[file].stamp = *stamp;
    LargeFile& large = large_files[file];
    std::erase_if(large.ready, [&](const Copy& copy) {
        const bool is_old = copy.changed_since.size() > most_changed_parts;
        if (is_old) large.former.push_back(copy.place);
        return is_old;
    });
    // One more is made for each former version there is, or when nothing is ready.
    if (large.former.empty() && !large.ready.empty()) return std::nullopt;

    Path place = folder / fmt::to_string(++last_name);
    if (!large.former.empty()) {
        place = std::move(large.former.back());
        large.former.pop_back();
    }
    // One part is always written anew, which dates the copy by the clock of its disk.
    large.in_work = Copy{.place = place, .changed_since = {0}};
    return place;
}

} // namespace core
