#include "fs/romfs_build.h"

#include <bit>

#include "base/bytes.h"
#include "base/environment.h"
#include "base/text.h"
#include "fs/romfs.h"

namespace fs {

namespace {

constexpr u64 name_alignment = 4;

/// Far more than any tree needs, and still a table that can be allocated.
constexpr u64 max_buckets = 1 << 24;

u32 name_hash(u32 parent_offset, std::string_view name) {
    u32 hash = parent_offset ^ 123456789;
    for (const char16_t unit : base::to_utf16(name)) hash = std::rotr(hash, 5) ^ unit;
    return hash;
}

void pad(std::vector<u8>& bytes, u64 alignment) {
    bytes.resize(align_up(bytes.size(), alignment));
}

template <class Node> void assign_offsets(std::span<Node> nodes, u32 record_size) {
    u32 offset = 0;
    for (Node& node : nodes) {
        node.metadata_offset = offset;
        offset += record_size + align_up(romfs_name_utf16(node.name).size(), name_alignment);
    }
}

template <class Node> u32 first_of(const std::vector<size_t>& list, std::span<Node> nodes) {
    return list.empty() ? romfs_none : nodes[list.front()].metadata_offset;
}

/// The records of the directories or of the files, with their hash table.
struct Tables {
    std::vector<u32> buckets;
    std::vector<u8> records;
};

/// `list` is a directory's list of such nodes; `append_fields` writes what only their kind of record has.
template <class Node, class AppendFields>
Tables write_tables(std::span<Node> nodes, std::span<const RomFsDirNode> dirs,
                    std::vector<size_t> RomFsDirNode::*list, AppendFields append_fields) {
    std::vector<u32> next_sibling(nodes.size(), romfs_none);
    for (const RomFsDirNode& dir : dirs) {
        const std::vector<size_t>& siblings = dir.*list;
        for (size_t i = 1; i < siblings.size(); ++i)
            next_sibling[siblings[i - 1]] = nodes[siblings[i]].metadata_offset;
    }

    Tables tables{.buckets = std::vector<u32>(romfs_bucket_count(nodes.size()), romfs_none)};
    for (size_t i = 0; i < nodes.size(); ++i) {
        const Node& node = nodes[i];
        const u32 parent = dirs[node.parent].metadata_offset;
        u32& head = tables.buckets[name_hash(parent, node.name) % tables.buckets.size()];
        base::append(tables.records, parent);
        base::append(tables.records, next_sibling[i]);
        append_fields(tables.records, node);
        base::append(tables.records, std::exchange(head, node.metadata_offset));
        write_romfs_name(tables.records, node.name);
    }
    return tables;
}

template <class T> RomFsHeader::Table append_table(std::vector<u8>& metadata, const std::vector<T>& table) {
    const size_t offset = metadata.size();
    for (const T value : table) base::append(metadata, value);
    return {static_cast<u32>(offset), static_cast<u32>(metadata.size() - offset)};
}

size_t find_or_add_dir(std::vector<RomFsDirNode>& dirs, size_t parent, std::string_view name) {
    for (const size_t child : dirs[parent].children)
        if (dirs[child].name == name) return child;
    return add_romfs_dir(dirs, parent, std::string(name));
}

} // namespace

size_t add_romfs_dir(std::vector<RomFsDirNode>& dirs, size_t parent, std::string name) {
    dirs[parent].children.push_back(dirs.size());
    dirs.push_back({.name = std::move(name), .parent = parent});
    return dirs.size() - 1;
}

std::vector<u8> build_romfs_metadata(std::span<RomFsDirNode> dirs, std::span<RomFsFileNode> files) {
    assign_offsets(dirs, romfs_dir_record_size);
    assign_offsets(files, romfs_file_record_size);
    const auto append_dir_fields = [&](std::vector<u8>& record, const RomFsDirNode& dir) {
        base::append(record, first_of(dir.children, dirs));
        base::append(record, first_of(dir.files, files));
    };
    const auto append_file_fields = [](std::vector<u8>& record, const RomFsFileNode& file) {
        base::append(record, file.data_offset);
        base::append(record, file.data_size);
    };
    const Tables of_dirs = write_tables(dirs, dirs, &RomFsDirNode::children, append_dir_fields);
    const Tables of_files = write_tables(files, dirs, &RomFsDirNode::files, append_file_fields);

    RomFsHeader header;
    std::vector<u8> metadata(header.size);
    header.dir_buckets = append_table(metadata, of_dirs.buckets);
    header.dirs = append_table(metadata, of_dirs.records);
    header.file_buckets = append_table(metadata, of_files.buckets);
    header.files = append_table(metadata, of_files.records);
    pad(metadata, romfs_data_alignment);
    header.data_offset = metadata.size();
    base::store(metadata.data(), header);
    return metadata;
}

std::vector<u8> build_romfs_image(std::span<const RomFsImageEntry> entries) {
    std::vector<RomFsDirNode> dirs(1);
    std::vector<RomFsFileNode> files;
    std::vector<u8> data;
    for (const RomFsImageEntry& entry : entries) {
        const auto components = base::split(entry.path, '/');
        size_t parent = 0;
        for (const std::string_view name : std::span(components).first(components.size() - 1))
            parent = find_or_add_dir(dirs, parent, name);

        pad(data, romfs_data_alignment);
        dirs[parent].files.push_back(files.size());
        files.push_back({std::string(components.back()), parent, data.size(), entry.bytes.size()});
        data.insert(data.end(), entry.bytes.begin(), entry.bytes.end());
    }
    std::vector<u8> image = build_romfs_metadata(dirs, files);
    image.insert(image.end(), data.begin(), data.end());
    return image;
}

u64 romfs_bucket_count(u32 entry_count) {
    const auto forced =
        base::parse_integer<u64>(base::environment_variable("MORVEK_ROMFS_BUCKETS").value_or(""));
    if (forced && *forced >= 1 && *forced <= max_buckets) return *forced;

    if (entry_count < 19) return std::max(entry_count | 1, 3u);
    constexpr std::array small_primes{2, 3, 5, 7, 11, 13, 17};
    u64 count = entry_count;
    while (std::ranges::any_of(small_primes, [&](u64 prime) { return count % prime == 0; })) ++count;
    return count;
}

std::vector<u8> romfs_name_utf16(std::string_view name) {
    std::vector<u8> bytes;
    for (const char16_t unit : base::to_utf16(name)) base::append(bytes, unit);
    return bytes;
}

void write_romfs_name(std::vector<u8>& record, std::string_view name) {
    const std::vector<u8> units = romfs_name_utf16(name);
    base::append<u32>(record, units.size());
    record.insert(record.end(), units.begin(), units.end());
    pad(record, name_alignment);
}

} // namespace fs
