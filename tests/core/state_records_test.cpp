// The bytes of single records, as other programs write and read them, and how memory is compressed and
// copied.
#include <doctest/doctest.h>

#include <random>

#include "core/state/packed_block.h"
#include "core/state/records/records.h"
#include "core/state/regions.h"
#include "support/states.h"

using namespace core;

namespace {

/// The bytes of the saved value. Also checks that reading them and writing the result gives the same bytes.
template <class T, class Each = base::as::Record> std::string hex(const T& value, Each each = {}) {
    const std::vector<u8> bytes = *base::encode_compact(value, each);
    CHECK(*base::encode_compact(*base::decode_compact<T>(bytes, each), each) == bytes);
    return fmt::format("{:02X}", fmt::join(bytes, " "));
}

std::string slot(KernelObject object) {
    return hex(std::optional(ObjectTable::Slot{std::move(object), 1}), base::as::opt());
}

std::string zeros(size_t count) {
    return fmt::to_string(fmt::join(std::vector<std::string_view>(count, "00"), " "));
}

template <class T> bool reads(const std::vector<u8>& bytes) {
    return base::decode_compact<T>(bytes).ok();
}

/// Whether the record still reads after one of its bytes, counted from the end, was replaced.
template <class T> bool reads_with(const T& value, size_t from_end, u8 byte) {
    std::vector<u8> bytes = *base::encode_compact(value);
    bytes.end()[-static_cast<int>(from_end)] = byte;
    return reads<T>(bytes);
}

} // namespace

TEST_CASE("the kernel's records have their bytes") {
    CHECK(hex(cpu::Psr{.z = true, .ge = 0xFF, .thumb = true}) == "00 01 00 00 00 FF 00 00 00 00 01 06");
    CHECK(hex(Kernel{.program_id = 300}) == "00 00 00 80 80 04 00 00 00 00 00 00 22 AC 02 00 80 80 80 40 "
                                            "80 80 80 A0 01 80 80 80 A0 01 00 00 00 00 00 00 00 00");
    CHECK(hex(Kernel{.free_tls = {0x1FF82200, 0x1FF82000}}).find("02 80 C0 E0 FF 01 80 C4 E0 FF 01") == 30);

    CHECK(slot(Event{"Event", ResetType::sticky, true}) == "01 01 05 45 76 65 6E 74 01 01 01");
    CHECK(slot(Mutex{"Mutex", 2, 2}) == "01 02 05 4D 75 74 65 78 01 02 02 01");
    CHECK(slot(Semaphore{"", 0, 16}) == "01 03 00 00 20 01");
    CHECK(slot(ResourceLimit{}) == "01 0A 01");
    CHECK_FALSE(reads<ObjectTable::Slot>({11, 1}));

    const ThreadRecord woken{.wait_result = WaitSignaled{1}, .wait_origin = WaitOrigin::wait_many, .id = 7};
    CHECK(hex(woken).ends_with("01 00 01 01 01 07"));
    CHECK(hex(ThreadRecord{.name = "main"}).starts_with("00 04 6D 61 69 6E"));
    CHECK(hex(ThreadRecord{.processor = -2, .wait_result = WaitTimedOut{}})
              .ends_with("80 80 80 80 04 00 00 01 00 00 00 03 00 00 00 00 01 00 01 01 00 00"));
    CHECK(reads_with(woken, 2, 3));
    CHECK_FALSE(reads_with(woken, 2, 4));
    CHECK(reads_with(ThreadRecord{}, 14, 5));
    CHECK_FALSE(reads_with(ThreadRecord{}, 14, 7));
}

TEST_CASE("the services' records have their bytes") {
    CHECK(hex(SrvState{.pending_notifications = {5}}) == "00 01 05");
    CHECK(hex(AptState{}) == zeros(11));
    CHECK(hex(GspState{.gx_commands = {{1, {1, 2, 3, 4, 5, 6, 7}}}, .bottom_swap_seen = PostedSwap{8, 9}}) ==
          zeros(6) + " 01 01 01 02 03 04 05 06 07 00 01 08 09 00");
    CHECK(hex(PadInput{.touch_x = 5}) == zeros(26));
    CHECK(hex(PadInput{.cstick_y = 1, .tilt_x = 2, .touching = 1, .touch_x = 319, .touch_y = 239}) ==
          zeros(15) + " 80 3F 01 BF 02 EF 01 00 00 00 40 " + zeros(4));
    CHECK(hex(FsService{}) == zeros(8));
    CHECK(hex(FsService{.archives = {{1, {ArchiveId::save_data}}}}) == "01 01 04 00 00 " + zeros(7));
    CHECK(hex(IrUserState{}) == zeros(6));
    CHECK(hex(BossState{.task_ids = {0x636261}}) == "00 00 01 61 62 63 " + zeros(5));
    CHECK(hex(IpcState{{{{"abc", 0x1234}, 3}}}) == "01 03 61 62 63 B4 24 03");
    CHECK(hex(CameraSettings{}) == "80 05 E0 03 00 00 00 80 05 E0 03 00 00 00 00 00");
    CHECK(hex(CameraPort{}) == zeros(13));
    CHECK(hex(CameraPort{.trim = {-1, 0, 320, 240}}) == zeros(5) + " 01 00 80 05 E0 03 " + zeros(4));
    CHECK(hex(StatusRecord{}) == "03 " + zeros(22));
    CHECK(hex(BoundChannel{.node_filter = every_node}) == "00 00 FF FF 03 00 00");
    CHECK(hex(DlpServer{}) == zeros(6));
    CHECK(hex(CroRegistry{}) + " " + hex(LdrRoState{}) == zeros(4));

    // A voice's output and the mixer's buses are saved with their counts, and any other count is refused.
    CHECK(hex(DspVoice{}).ends_with("A0 01 " + zeros(321)));
    CHECK(hex(DspMixer{}) == zeros(14) + " 01 80 0F " + zeros(1920));
    CHECK_FALSE(reads_with(DspVoice{}, 323, 0x9F));
    CHECK(hex(DspState{.listeners = {{7, audio_pipe}, {8, binary_pipe}, {9}}})
              .starts_with("00 00 00 03 07 08 09 "));
    CHECK_FALSE(reads_with(DspMixer{}, 1921, 0x0E));
    CHECK_FALSE(reads_with(DlpGuestRecord{}, 2, 6));
}

TEST_CASE("pieces that were compressed apart are one block, whatever meets at their seams") {
    constexpr size_t piece = 1 << 20;
    std::mt19937 random(1);
    // For each piece: 'n' is noise, '0' zeros, and 'm' both in runs of every length.
    for (const std::string_view pattern : {"0", "n", "nn0n", "00", "mmm", "0nm"}) {
        for (const size_t last_size : {size_t{1}, size_t{13}, piece}) {
            std::vector<u8> bytes;
            for (const char kind : pattern) {
                const size_t end = bytes.size() + piece;
                for (bool noise = kind != '0'; bytes.size() < end; noise ^= kind == 'm') {
                    const size_t run_end = bytes.size() + random() % 600;
                    while (noise && bytes.size() < run_end) base::append(bytes, static_cast<u32>(random()));
                    bytes.resize(std::min(run_end, end));
                }
            }
            bytes.resize(bytes.size() - piece + last_size);
            const std::vector<u8> block = packed(bytes);
            CHECK(std::ranges::equal(unpack_block(block, bytes.size())->span(), bytes));
            CHECK_FALSE(unpack_block(block, bytes.size() - 1));
        }
    }
    CHECK(packed({}) == std::vector<u8>(5));
    CHECK(packed(std::vector<u8>(8 * piece)).size() < 8 * piece / 250);
}

TEST_CASE("only the pages that differ are copied, up to the last short one") {
    for (const size_t size : {size_t{3 * 4096 + 100}, size_t{(16 << 20) + 100}}) {
        std::vector<u8> source(size), destination(size), copy(size);
        source.front() = source[size / 2] = source.back() = 1;
        CHECK(copy_changed_pages_parallel(destination, source) == 3);
        CHECK(copy_changed_pages_parallel(destination, source) == 0);
        copy_region_quartered(copy, source);
        CHECK((destination == source && copy == source));
    }
}
