/*
 * Saves each open file of a title as a description without pointers, and finds the file again from
 * it. Saving visits the file's source and replaces shared images by their positions in the lists
 * of `open_images`; a digest or title id goes along as the origin. Restoring does not use those
 * positions: it searches the title by name, then compares the origin and, for a range of an image,
 * the size. Host files and owned bytes need no search and are moved over as they are.
 */
#include "core/state/open_files.h"

#include <algorithm>

#include "base/city_hash.h"
#include "base/text.h"
#include "core/loader/loader.h"
#include "core/services/fs/rom_archives.h"
#include "core/services/fs/sessions.h"

namespace core {

namespace {

/// In both lists the game comes first, then its update, then its add-on content.
struct OpenImages {
    std::vector<std::shared_ptr<const fs::RomImage>> images;
    std::vector<std::shared_ptr<const fs::LayeredRomFs>> overlays;
};

// Positions in these lists are what gets saved, so the order in which the images are added is part
// of the format. Add-on content gives an image but no overlay.
OpenImages open_images(const LoadedTitle& title) {
    OpenImages open;
    const auto add = [&](const fs::Ncch& partition) {
        open.images.push_back(partition.image);
        if (partition.overlay) open.overlays.push_back(partition.overlay);
    };
    if (title.game) add(*title.game);
    if (title.game && title.game->update) add(*title.game->update);
    for (const DlcTitle& dlc : title.dlc) open.images.push_back(dlc.image);
    return open;
}

// Compares the shared pointers themselves, not what they point to: an equal image that was opened
// a second time is not found.
template <class Part> std::optional<u32> position_of(const std::vector<Part>& list, const Part& wanted) {
    const auto found = std::ranges::find(list, wanted);
    return found == list.end() ? std::nullopt : std::optional(static_cast<u32>(found - list.begin()));
}

struct SourceSaver {
    using Saved = std::optional<SavedFileSource>;

    Saved operator()(const file_source::ImageRange& range) const {
        const auto image = position_of(open.images, range.image);
        return image ? Saved(saved_source::ImageRange{*image, range.start, range.size}) : std::nullopt;
    }
    Saved operator()(const file_source::HostFile& host) const { return saved_source::HostFile{host.path}; }
    Saved operator()(const file_source::Owned& owned) const { return saved_source::OwnedBytes{owned.bytes}; }
    Saved operator()(const file_source::Layered& layered) const {
        const auto overlay = position_of(open.overlays, layered.overlay);
        const auto image = position_of(open.images, layered.image);
        return overlay && image ? Saved(saved_source::OverlayFile{*overlay, *image}) : std::nullopt;
    }

    const OpenImages& open;
};

// Add-on images are told apart by their title id. A range in an image that is neither add-on
// content nor the game's counts as the update's.
u64 origin_of(const FileSource& source, const LoadedTitle& title) {
    if (const auto* layered = std::get_if<file_source::Layered>(&source))
        return base::city_hash64(layered->overlay->metadata);
    const auto* range = std::get_if<file_source::ImageRange>(&source);
    if (!range) return 0;
    for (const DlcTitle& dlc : title.dlc)
        if (range->image == dlc.image) return dlc.cia.title_id;
    const bool is_games = title.game && range->image == title.game->image;
    return is_games ? title.edition.files : title.edition.update_files;
}

/// Finds a file of the title's by its name: an update, a mod or another container may have moved it since.
struct SourceRestorer {
    using Restored = std::optional<FileSource>;

    // The saved image number and offset are left out on purpose, since the file may lie elsewhere
    // now; name, length and origin decide.
    Restored operator()(saved_source::ImageRange range) const { return find(saved.name, range.length); }
    // Takes the path out of the saved source, so a source can be visited only once.
    Restored operator()(saved_source::HostFile& host) const {
        return file_source::HostFile{std::move(host.path)};
    }
    Restored operator()(saved_source::OwnedBytes& owned) const {
        return file_source::Owned{std::move(owned.bytes)};
    }
    Restored operator()(saved_source::OverlayFile) const {
        // An image file of the same name is no substitute: only a layered file whose overlay has
        // the same metadata digest will do.
        for (FileSource& source : rom_files_named(title, saved.name))
            if (std::holds_alternative<file_source::Layered>(source) && has_origin(source)) return source;
        return std::nullopt;
    }

    bool has_origin(const FileSource& source) const { return origin_of(source, title) == saved.origin; }

    // A name may end in `#start/whole_size` for a part of a larger file. For `a#16/64` and a size
    // of 32, the file `a` of 64 bytes is looked up and its bytes from 16 up to 48 are taken. The
    // last `#` is split off first, so parts of parts are resolved from the outermost file inwards,
    // through `find_whole`.
    Restored find(std::string_view name, u64 size) const {
        const size_t part = name.rfind('#');
        if (part == name.npos) {
            for (FileSource& source : rom_files_named(title, name))
                if (std::holds_alternative<file_source::ImageRange>(source) && size_of(source) == size &&
                    has_origin(source))
                    return source;
            return std::nullopt;
        }
        const auto numbers = base::split(name.substr(part + 1), '/');
        const auto start = base::parse_integer<u64>(numbers.front());
        const auto whole_size = base::parse_integer<u64>(numbers.back());
        // The start is compared before the subtraction, which would otherwise wrap round to a huge
        // number. With 64 bytes in all and a start of 16, at most 48 are left.
        if (!start || !whole_size || *start > *whole_size || size > *whole_size - *start) return std::nullopt;
        const Restored whole = find_whole(name.substr(0, part), *whole_size);
        const auto range = whole ? part_in_image(*whole, *start, size) : std::nullopt;
        // The origin is tested on the resulting range, because the whole file may have come from
        // the fallback in `find_whole`, which does not look at origins.
        return range && has_origin(*range) ? Restored(*range) : std::nullopt;
    }

    /// Also finds a file that a mod lies over.
    Restored find_whole(std::string_view name, u64 size) const {
        // The image's own file goes first; only without one does any source of the right size do.
        if (auto in_image = find(name, size)) return in_image;
        for (FileSource& source : rom_files_named(title, name))
            if (size_of(source) == size) return source;
        return std::nullopt;
    }

    const LoadedTitle& title;
    const SavedOpenFile& saved;
};

} // namespace

// One file that cannot be described fails the whole snapshot, so a state never lacks a file
// without notice.
base::Result<std::vector<SavedOpenFile>> snapshot_open_files(const FsService& service,
                                                             const LoadedTitle& title) {
    const OpenImages open = open_images(title);
    std::vector<SavedOpenFile> saved;
    for (const auto& [key, file] : service.files) {
        auto source = std::visit(SourceSaver{open}, file.source);
        if (!source) return base::fail("the open file {} reads from no image of the game's", file.name);
        saved.push_back({key, file.name, std::move(*source), origin_of(file.source, title)});
    }
    return saved;
}

std::optional<OpenFile> restore_open_file(SavedOpenFile saved, const LoadedTitle& title) {
    // `find` and `find_whole` call each other once for every `#` in the name, so this limit also
    // bounds how deep they go. Names of host files and owned bytes are not searched for and need
    // no limit.
    constexpr size_t max_name_length = 512;
    const bool is_in_image = std::holds_alternative<saved_source::ImageRange>(saved.source) ||
                             std::holds_alternative<saved_source::OverlayFile>(saved.source);
    if (is_in_image && saved.name.size() > max_name_length) return std::nullopt;
    // The restorer refers to `saved` and reads its name during the visit, so the name may be moved
    // away only afterwards.
    auto source = std::visit(SourceRestorer{title, saved}, saved.source);
    if (!source) return std::nullopt;
    return OpenFile{std::move(saved.name), std::move(*source)};
}

} // namespace core
