/*
 * Keeps the first values in a list in write order, and beside it a hash index from address to list
 * position. Noting and looking up share one search, which ends at the address or at the free place
 * for it. Stopping clears just the places in use.
 */
#include "memory/write_recorder.h"

namespace memory {

WriteRecorder::WriteRecorder() : index_(2 * limit) {
    old_bytes_.reserve(limit);
}

void WriteRecorder::start(bool limited) {
    stop();
    on_ = true;
    limited_ = limited;
}

void WriteRecorder::stop() {
    on_ = overflowed_ = false;
    // The newest address goes first: the search for an address passes places that were taken before its own,
    // so these must still be taken.
    for (; !old_bytes_.empty(); old_bytes_.pop_back()) index_[place_of(old_bytes_.back().address)] = 0;
}

void WriteRecorder::note(u32 address, u8 old_value) {
    if (limited_ && old_bytes_.size() >= limit) {
        overflowed_ = true;
        return;
    }
    // Must come before the reference below is taken, as growing replaces the places: with 2048 of
    // them, the first call after 1024 addresses makes 4096.
    if (2 * old_bytes_.size() >= index_.size()) grow_index();
    u32& place = index_[place_of(address)];
    if (place != 0) return;
    old_bytes_.push_back({address, old_value});
    place = static_cast<u32>(old_bytes_.size());
}

std::optional<u8> WriteRecorder::old_value(u32 address) const {
    const u32 place = index_[place_of(address)];
    return place != 0 ? std::optional(old_bytes_[place - 1].value) : std::nullopt;
}

size_t WriteRecorder::place_of(u32 address) const {
    constexpr u32 golden_ratio = 0x9E3779B1;
    // Scales the wrapped product to the table: of 2048 places, address 1 gets 1265. The mask below
    // needs a power of two, which doubling keeps.
    size_t place = u64{address * golden_ratio} * index_.size() >> 32;
    while (index_[place] != 0 && old_bytes_[index_[place] - 1].address != address)
        place = (place + 1) & (index_.size() - 1);
    return place;
}

void WriteRecorder::grow_index() {
    index_.assign(2 * index_.size(), 0);
    u32 count = 0;
    // Entered in list order, so that stop() can still free the newest first.
    for (const OldByte& old : old_bytes_) index_[place_of(old.address)] = ++count;
}

} // namespace memory
