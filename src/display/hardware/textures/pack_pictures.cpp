/*
 * Keeps a texture pack's pictures on the GPU within a budget of memory and of upload time.
 * image_of returns an image that is already there, or asks the entry for its picture and uploads
 * it if there is room and time; otherwise it returns null and a later call tries again. A picture
 * without room is noted in `refused` and holds back all others that are not yet uploaded. Only
 * trim ends that state, so it has to be called regularly.
 */
#include "display/hardware/textures/pack_pictures.h"

#include <algorithm>
#include <bit>

#include "display/hardware/log.h"
#include "display/hardware/textures/texture_upload.h"

namespace display {

namespace {

/// After this many bytes or this much time, a batch uploads no more pictures.
constexpr u64 max_bytes_in_batch = 64 << 20;
constexpr std::chrono::milliseconds max_time_in_batch{2};

// A picture that no draw has asked for in this many batches is no longer waited for.
constexpr u64 max_awaited_batches = 120;
/// An image that was used this recently stays, however short memory is.
constexpr u64 protected_batches = 60;

} // namespace

const ImageRecord* PackPictures::image_of(const std::shared_ptr<gpu::PackEntry>& entry) {
    if (const auto known = resident.find(entry->hash); known != resident.end()) {
        known->second.last_used = submissions.serial();
        return &known->second.image;
    }

    // Turned away before being noted in `awaited`, so that no further pictures are requested while
    // there is no room for them. Images already on the GPU are still found above.
    if (refused && refused->hash != entry->hash) return nullptr;

    // Written anew on each call, which keeps the request from growing old in trim. It also shares
    // ownership of the entry.
    awaited[entry->hash] = {entry, submissions.serial()};
    const auto picture = entry->request_pack_picture(max_side());
    if (!picture) return nullptr;
    // Tested before room is, because waiting could never help such a picture, and it would hold
    // back the others for as long as draws ask for it.
    if (can_ever_hold(*picture)) {
        if (has_room_for(picture->pixels.size())) return has_time_now() ? upload(*entry, *picture) : nullptr;
        wait_for_room(*entry, picture->pixels.size());
        return nullptr;
    }

    hardware_log.warn("a texture pack picture, {}x{}, is more than the GPU takes", picture->width(),
                      picture->height());
    entry->give_up_pack_picture();
    awaited.erase(entry->hash);
    return nullptr;
}

/// Enough for the console's largest texture at the renderer's scale.
u32 PackPictures::max_side() const {
    // At scale 3, 3072 rounds up to 4096; at scale 5, 5120 rounds up to 8192. The device's limit
    // comes last and overrides both.
    return std::min(std::max(4096u, std::bit_ceil(1024 * settings.scale)), settings.max_image_size);
}

bool PackPictures::can_ever_hold(const gpu::PackPicture& picture) const {
    return std::max(picture.width(), picture.height()) <= settings.max_image_size &&
           picture.pixels.size() <= settings.memory_budget;
}

bool PackPictures::has_room_for(u64 bytes) const {
    return texture_bytes + bytes <= settings.memory_budget && resident.size() < settings.allocation_budget;
}

bool PackPictures::has_time_now() {
    // A new serial means a new batch, which starts with nothing spent.
    if (spent.batch != submissions.serial()) spent = {.batch = submissions.serial()};
    // Looks at what is already spent, not at the picture to come, so even one larger than the
    // limit gets its turn in a fresh batch.
    return spent.bytes < max_bytes_in_batch && spent.time < max_time_in_batch;
}

void PackPictures::wait_for_room(const gpu::PackEntry& entry, u64 bytes) {
    // The first picture refused keeps its place until trim clears it.
    if (refused) return;
    refused = {entry.hash, bytes, submissions.serial()};
    // The others can't be uploaded before this one, so their pixels are released. They enter the
    // list again when a draw asks for them after the wait.
    std::erase_if(awaited, [&](const auto& item) {
        if (item.first != entry.hash) item.second.entry->release_pack_picture();
        return item.first != entry.hash;
    });
}

const ImageRecord* PackPictures::upload(gpu::PackEntry& entry, const gpu::PackPicture& picture) {
    const auto start = std::chrono::steady_clock::now();
    auto image =
        stage_texture_upload(device, submissions, std::as_bytes(std::span(picture.pixels)), picture.width(),
                             picture.height(), static_cast<u32>(picture.levels.size()));
    const u64 bytes = picture.pixels.size();
    // Failed uploads count as well, so they can't use up a batch's time unnoticed.
    spent.time += std::chrono::steady_clock::now() - start;
    spent.bytes += bytes;
    if (!image) {
        hardware_log.warn("a texture pack picture can't go on the GPU yet, {}", image.error());
        return nullptr;
    }

    // The pixels may be gone after this, so `bytes` was read earlier.
    entry.release_pack_picture();
    awaited.erase(entry.hash);
    texture_bytes += bytes;
    // The pointer stays valid while other images are added, since the map does not move its
    // elements. It ends when evict removes this one.
    return &(resident[entry.hash] = {std::move(*image), bytes, submissions.serial()}).image;
}

void PackPictures::trim() {
    std::erase_if(awaited, [&](const auto& item) {
        const bool forgotten = submissions.serial() - item.second.last_used > max_awaited_batches;
        if (forgotten) item.second.entry->release_pack_picture();
        return forgotten;
    });
    if (refused || fills_more_than(7)) evict();
    // Follows evict, so that room just freed ends the wait at once. The wait also ends when no
    // draw wants the picture any more.
    if (refused && (has_room_for(refused->bytes) || !awaited.contains(refused->hash))) refused.reset();
    if (refused) say_once_if_too_large();
}

/// Says so only after a while, when all that the scene no longer uses has been freed.
void PackPictures::say_once_if_too_large() {
    // Twice the protected time is 120 batches, enough for images that went out of use to have lost
    // their protection and been evicted.
    if (said_too_large || submissions.serial() - refused->batch <= 2 * protected_batches) return;
    said_too_large = true;
    hardware_log.warn("the texture pack needs more than the {} MB that the GPU has for it, so some textures "
                      "stay as the game made them",
                      settings.memory_budget >> 20);
}

bool PackPictures::fills_more_than(u64 eighths) const {
    // Bytes and number of images are limited separately, since many small pictures can use up the
    // allocations while taking little memory.
    return texture_bytes > settings.memory_budget / 8 * eighths ||
           resident.size() > settings.allocation_budget / 8 * eighths;
}

/// Frees images until much less memory is used than when this starts, so that it is not needed again at once.
void PackPictures::evict() {
    // Collected first, because images are removed from `resident` below. The time of last use
    // leads each pair, so sorting puts the oldest in front.
    std::vector<std::pair<u64, u64>> by_age;
    for (const auto& [hash, picture] : resident) {
        if (submissions.serial() - picture.last_used > protected_batches)
            by_age.emplace_back(picture.last_used, hash);
    }
    std::ranges::sort(by_age);
    for (const auto& [last_used, hash] : by_age) {
        // Trim starts this above seven eighths, and it stops at six: with 800 MB, from over 700
        // down to 600. A refused picture can push it lower, until it fits.
        if (!fills_more_than(6) && (!refused || has_room_for(refused->bytes))) return;
        Resident oldest = std::move(resident.extract(hash).mapped());
        texture_bytes -= oldest.bytes;
        submissions.discard(std::move(oldest.image));
    }
}

} // namespace display
