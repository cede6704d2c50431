/*
 * Sums a save page by page with CityHash, predicts the sums that a layer would lead to, and folds
 * a set of sums into one number. The prediction in `add_layer` has to match what `read_sums` would
 * find once the layer is in the folder, so both use the same page limit and sum zeros alike. Times
 * of writing only spare files from being read again and do not enter the digest.
 */
#include "core/saves/folder_sums.h"

#include <algorithm>

#include "base/bytes.h"
#include "base/city_hash.h"
#include "base/environment.h"
#include "base/files.h"
#include "base/text.h"

namespace core {

namespace {

using namespace save_change;
using Path = std::filesystem::path;

/// Nobody waits for the end of a file that is all holes.
constexpr u64 max_pages = (256 << 20) / File::page_size;

// Pages past the limit have no sum. A change there shows only if it alters the file's size.
u64 pages_summed(u64 size) {
    return std::min(File::pages_in(size), max_pages);
}

// Takes at most one page. The sum of a whole page is computed once, as a file with large holes
// asks for it again and again.
u64 sum_of_zeros(u64 size) {
    static const std::vector<u8> zeros(File::page_size);
    static const u64 of_whole_page = base::city_hash64(zeros);
    return size == zeros.size() ? of_whole_page : base::city_hash64(std::span(zeros).first(size));
}

struct FolderReader {
    // Size and time are taken before the file is read. If someone writes to it meanwhile, the
    // stored time is the older one, and the next comparison reads the file again.
    FileSums sums_of(const std::string& name, const Path& path) const {
        FileSums file{.size = base::size_of_file(path).value_or(0),
                      .last_write = base::time_of_last_write(path).value_or(0)};
        const auto before = known.find(name);
        const bool is_same = before != known.end() && before->second.size == file.size &&
                             before->second.last_write == file.last_write;
        if (is_same) return before->second;

        const auto opened = base::open_file(path, "rb");
        std::vector<u8> page(File::page_size);
        while (opened && file.pages.size() < max_pages) {
            const size_t count = std::fread(page.data(), 1, page.size(), opened->get());
            if (count == 0) break;
            file.pages.push_back(base::city_hash64(std::span(page).first(count)));
        }
        return file;
    }

    void read(const std::string& name, const Path& path) {
        const base::EntryKind kind = base::kind_of_entry(path);
        // The whole save may be a link. Whatever one in it leads to stands there itself.
        const bool is_folder = kind == base::EntryKind::folder || (name.empty() && base::is_folder(path));
        if (kind != base::EntryKind::none && !except.find(name) && !except.hides(name))
            sums[name] = kind == base::EntryKind::file ? sums_of(name, path) : FileSums();
        // A folder is entered even if `except` changes it, because each entry in it is checked by
        // itself.
        if (!is_folder) return;
        for (const Path& entry : base::list_folder(path).value_or({}))
            read(name + '/' + base::path_to_text(entry.filename()), entry);
    }

    const SaveLayer& except;
    const FolderSums& known;
    FolderSums sums = {};
};

void add_file(FileSums& sums, const File& file) {
    sums.size = file.size;
    // Sums below `kept` stay unless the layer holds the page. If three of five pages are kept and
    // page 1 is held, 0 and 2 stay, 1 is summed anew, and 3 and 4 count as zeros.
    const size_t kept = std::min<size_t>(sums.pages.size(), File::pages_in(file.kept));
    sums.pages.resize(pages_summed(file.size));
    for (u64 index = 0; index < sums.pages.size(); ++index) {
        const auto page = file.pages.find(index);
        if (page != file.pages.end())
            sums.pages[index] = base::city_hash64(*page->second);
        else if (index >= kept)
            sums.pages[index] = sum_of_zeros(file.length_of_page(index));
    }
}

} // namespace

FolderSums read_sums(const Path& save, const SaveLayer& except, const FolderSums& known) {
    FolderReader reader{except, known};
    reader.read("", save);
    // The format file lies beside the save's folder: its path is the folder's with `format_name`
    // added at the end.
    reader.read(std::string(format_name), Path(save) += format_name);
    return std::move(reader.sums);
}

void add_layer(FolderSums& sums, const SaveLayer& layer) {
    for (const auto& [name, change] : layer.changes) {
        const auto* const file = std::get_if<File>(&change);
        // Whatever keeps nothing of the old entry starts from empty sums. A folder's change must
        // come before those of entries inside it, or their new sums would be erased here.
        if (!file || file->kept == 0) erase_tree(sums, name);
        if (file) add_file(sums[name], *file);
        if (std::holds_alternative<NewFolder>(change)) sums[name];
    }
}

u64 digest_of(const FolderSums& sums) {
    std::vector<u8> text;
    for (const auto& [name, file] : sums) {
        // Another case of letters than the title's may have stayed there.
        const std::string common = base::on_windows ? base::unicode_lower(name) : name;
        base::append(text, base::city_hash64(base::bytes_of(common)));
        base::append(text, file.size);
        for (const u64 page : file.pages) base::append(text, page);
    }
    return base::city_hash64(text);
}

} // namespace core
