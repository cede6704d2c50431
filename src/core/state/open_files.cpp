#include "core/state/open_files.h"

#include <algorithm>

#include "core/loader/loader.h"

namespace core {

namespace {

template <class Entry, class Part>
std::optional<u32> position_of(const std::vector<Entry>& list, Part Entry::*part, const Part& wanted) {
    const auto found = std::ranges::find(list, wanted, part);
    return found == list.end() ? std::nullopt : std::optional(static_cast<u32>(found - list.begin()));
}

struct SourceSaver {
    using Saved = std::optional<SavedFileSource>;

    Saved operator()(const file_source::ImageRange& range) const {
        const auto image = position_of(open.images, &OpenImages::Image::image, range.image);
        return image ? Saved(saved_source::ImageRange{*image, range.start, range.size}) : std::nullopt;
    }
    Saved operator()(const file_source::HostFile& host) const { return saved_source::HostFile{host.path}; }
    Saved operator()(const file_source::Owned& owned) const { return saved_source::OwnedBytes{owned.bytes}; }
    Saved operator()(const file_source::Layered& layered) const {
        const auto overlay = position_of(open.overlays, &file_source::Layered::overlay, layered.overlay);
        const auto image = position_of(open.images, &OpenImages::Image::image, layered.image);
        return overlay && image ? Saved(saved_source::OverlayFile{*overlay, *image}) : std::nullopt;
    }

    const OpenImages& open;
};

struct SourceRestorer {
    using Restored = std::optional<FileSource>;

    Restored operator()(saved_source::ImageRange range) const {
        const auto image = image_at(range.image);
        return image ? Restored(file_source::ImageRange{image, range.offset, range.length}) : std::nullopt;
    }
    Restored operator()(saved_source::HostFile& host) const {
        return file_source::HostFile{std::move(host.path)};
    }
    Restored operator()(saved_source::OwnedBytes& owned) const {
        return file_source::Owned{std::move(owned.bytes)};
    }
    Restored operator()(saved_source::OverlayFile file) const {
        if (file.overlay >= open.overlays.size()) return std::nullopt;
        const file_source::Layered& layered = open.overlays[file.overlay];
        return layered.image == image_at(file.image) ? Restored(layered) : std::nullopt;
    }

    std::shared_ptr<const fs::RomImage> image_at(u32 position) const {
        const bool is_there =
            position < open.images.size() && name.starts_with(open.images[position].name_prefix);
        return is_there ? open.images[position].image : nullptr;
    }

    const OpenImages& open;
    std::string_view name;
};

} // namespace

OpenImages open_images(const LoadedTitle& title) {
    OpenImages open;
    const auto add = [&](const fs::Ncch& partition, std::string_view name_prefix) {
        open.images.push_back({partition.image, name_prefix});
        if (partition.overlay) open.overlays.push_back({partition.overlay, partition.image});
    };
    if (title.game) add(*title.game, "romfs:/");
    if (title.game && title.game->update) add(*title.game->update, "patch:/");
    for (const DlcTitle& dlc : title.dlc) open.images.push_back({dlc.image, "dlc:/"});
    return open;
}

base::Result<std::vector<SavedOpenFile>> snapshot_open_files(const FsService& service,
                                                             const OpenImages& open) {
    std::vector<SavedOpenFile> saved;
    for (const auto& [key, file] : service.files) {
        auto source = std::visit(SourceSaver{open}, file.source);
        if (!source) return base::fail("the open file {} reads from no image of the game's", file.name);
        saved.push_back({key, file.name, std::move(*source)});
    }
    return saved;
}

std::optional<OpenFile> restore_open_file(SavedOpenFile saved, const OpenImages& open) {
    auto source = std::visit(SourceRestorer{open, saved.name}, saved.source);
    if (!source) return std::nullopt;
    return OpenFile{std::move(saved.name), std::move(*source)};
}

} // namespace core
