/*
 * Checks how command lists are read and carried out: masked and repeated register writes, jumps,
 * draws, and uploads of programs, uniforms and lookup tables. Cases build a list of words, run it
 * on a bare GPU and compare registers, counters and tables, or the log and the recorder's text for
 * what leaves no other trace. Later lists in a case run on the state that the earlier ones left.
 * The last two cases are random with a fixed seed: one compares writing in bulk with writing value
 * by value, the other damages a list that draws.
 */
#include <doctest/doctest.h>

#include <random>

#include "gpu/command/command_list.h"
#include "gpu/command/register_writes.h"
#include "support/bare_gpu.h"
#include "support/log_capture.h"
#include "support/raster_scene.h"

using namespace memory;
using namespace gpu;

namespace {

using List = CommandListBuilder;
using Words = std::vector<u32>;

constexpr u32 vertex = reg::vertex_unit, geometry = reg::geometry_unit;

// Puts what it is told into one string, so that a test can check the order of events as well as
// their number.
struct Recorder final : RenderObserver {
    std::string_view name() const override { return "recorder"; }
    void on_draw(const Registers&, bool indexed) override { text += indexed ? "elements " : "arrays "; }
    void on_program_word(u32 word) override { text += fmt::format("p{} ", word); }
    void on_operand_descriptor(u32 word) override { text += fmt::format("d{} ", word); }
    void on_frame_end(u64) override {}

    std::string text;
};

struct Lists : BareGpu {
    // The GPU takes ownership of the recorder. `observed` stays valid as long as the GPU keeps
    // this observer.
    Lists() { gpu.observer.reset(observed); }

    Recorder* observed = new Recorder;
    Registers& registers = gpu.registers;
};

// Adds a jump to the end of `list` itself. Addresses and sizes count in units of eight bytes. The
// kick has to come last, since it starts the jump with what the other two registers then hold. The
// three commands take 24 bytes.
List& jump_to(List& list, u32 channel, u32 address, u32 size) {
    return list.write(reg::jump_address + channel, address / 8)
        .write(reg::jump_size + channel, size / 8)
        .write(reg::jump_kick + channel, 1);
}

// Compares bits, not values: -0 differs from 0, and a NaN equals itself.
template <class T> bool same_bytes(const T& a, const T& b) {
    return std::memcmp(&a, &b, sizeof a) == 0;
}

// Takes copies, because preparing a unit changes it. The cursors and staged words of an unfinished
// upload are compared as well; a difference there would show up only with the next word written.
bool same_unit(ShaderUnit a, ShaderUnit b) {
    prepare_shader_unit(a);
    prepare_shader_unit(b);
    const auto upload = [](const ShaderUnit& u) {
        return std::tie(u.program_cursor, u.descriptor_cursor, u.float_uniform_index, u.staged_count,
                        u.staged_words);
    };
    return same_shader_state(a, b) && upload(a) == upload(b);
}

} // namespace

TEST_CASE_FIXTURE(Lists, "commands write masked bytes, to one register or to several") {
    registers[0x10] = 0xAABBCCDD;
    // A command is a value, a header and then any further values. The header holds the register in
    // its low half, then four bits of byte mask and the number of further values; the top bit
    // spreads the values over successive registers. Commands fill an even number of words.
    run({{0x11223344, 0x00050010,  // bytes 0 and 2
          1, 0x801F0011, 2, 0xBAD, // two registers, and padding
          3, 0x002F0013, 4, 5,     // one register three times
          6, 0x802F02FE, 7, 8,     // over the end of the file
          9, 0x809F0014, 10}});    // more values than the list has
    // Mask 5 takes 0x22 and 0x44 from the new value and leaves 0xAA and 0xCC. The last command
    // claims nine further values but gets one, so register 0x16 stays 0.
    CHECK(Words(&registers[0x10], &registers[0x17]) == Words{0xAA22CC44, 1, 2, 5, 9, 10, 0});
    CHECK(registers[0x2FF] == 7);
    CHECK(gpu.counters.command_lists == 1);
}

TEST_CASE_FIXTURE(Lists, "a register beyond the file ends the list") {
    const LogCapture log(base::LogLevel::debug);
    // A command that starts beyond the file stops the list, unlike one that starts inside and runs
    // over the end, which loses just the values that do not fit. The second command starts at word
    // 2 of 6.
    run(List{}.write(1, 1).write(0x300, 1).write(2, 1));
    CHECK(registers[1] == 1);
    CHECK(registers[2] == 0);
    CHECK(log.has("command list stops at word 2/6: register 0x0300 is out of range"));
}

TEST_CASE_FIXTURE(Lists, "draws are kicked by each write, even one that changes no byte") {
    // The first command writes two successive registers, one for each kind of draw. The second has
    // an empty mask and still draws.
    run(List{}.write_from(reg::draw_arrays, {1, 1}).write(reg::draw_arrays, 1, 0));
    CHECK(observed->text == "arrays elements arrays ");
    CHECK(gpu.counters.draws == 3);
}

TEST_CASE_FIXTURE(Lists, "a jump is taken after its command, and never comes back") {
    const u32 size = List{}.write(1, 7).store(memory, fcram_base);
    List list;
    // The size has a bit set above those that count. It must be ignored, or the jump would claim
    // 16 MiB more.
    list.write(reg::jump_address + 1, fcram_base / 8).write(reg::jump_size + 1, 0x200000 + size / 8);
    // The 5 goes to the register after the kick and still arrives, because the command is finished
    // before the jump. The write to register 2 comes after the jump and is never reached.
    run(list.write_from(reg::jump_kick + 1, {1, 5}).write(2, 7));
    CHECK(registers[reg::jump_kick + 2] == 5);
    CHECK(registers[1] == 7);
    CHECK(registers[2] == 0);
    CHECK(gpu.counters.command_lists == 1);
}

TEST_CASE_FIXTURE(Lists, "the target of a jump is read as far as it runs") {
    List target, list;
    // Each command takes four words, so the target is 5000 * 16 bytes long. Register 3 shows that
    // the very last command was run.
    for (u32 i = 1; i <= 5000; ++i) target.write_from(1, {i, i, i});
    put(heap, target.words);
    run(jump_to(list, 0, fcram_base, 5000 * 16));
    CHECK(registers[3] == 5000);

    const LogCapture log;
    List circle;
    // The list claims 0x40000 words but jumps after the first six. Fewer than 0x1000 may be
    // fetched, or each round of such a circle would copy a megabyte.
    run(jump_to(circle, 0, List::list_address, 0x100000));
    CHECK(gpu.command_words.size() < 0x1000);
}

TEST_CASE_FIXTURE(Lists, "lists that jump in a circle or claim gigabytes come to an end") {
    const LogCapture log;
    List circle;
    // The list is exactly its own 24 bytes and jumps back to its start, so nothing but the limit
    // on jumps ends it.
    run(jump_to(circle, 0, List::list_address, 24));
    CHECK(log.has("command list jumps more than 65537 times; stopping"));

    List long_circle;
    // Must stop for the same reason as the short circle. If the claimed megabyte counted as read
    // in each round, the limit on reading would come first.
    run(jump_to(long_circle, 0, List::list_address, 0x100000));
    CHECK(log.count("command list jumps more than") == 2);

    List drawing_circle;
    run(List{}.upload_program(vertex, assemble_shader("End")));
    // Each round draws 60000 vertices, so the limit on jumps would come far too late. The work
    // done has a limit of its own, reached here in fewer than 100 draws.
    drawing_circle.write(reg::vertex_count, 60000).write(reg::draw_arrays, 1);
    run(jump_to(drawing_circle, 0, List::list_address, 64));
    CHECK(log.count("command list reads or draws too much; stopping after") == 1);
    CHECK(gpu.counters.draws < 100);

    // Claims nearly 4 GiB, but memory ends after 64 bytes, which are 16 words.
    process_command_list(gpu, view, vram_base + vram_size - 64, 0xFFFFFFFC);
    CHECK(gpu.command_words.size() == 16);
}

TEST_CASE_FIXTURE(Lists, "uniforms arrive with w first, in either format and in any pieces") {
    List list;
    // The booleans keep the low 16 bits of their word, and the entry point drops the upper half of
    // its own.
    list.write_from(vertex, {0xABCD1234, 1, 2, 3, 4}).write(vertex + reg::unit::entry_point, 0x7FFF0123);
    // With the top bit of the index clear, three words hold four 24-bit floats: 0x410000,
    // 0x408000, 0x400000 and 0x3F0000, which are 4, 3, 2 and 1 from `w` to `x`. The fourth word
    // already belongs to uniform 95.
    list.write_from(vertex + reg::unit::float_uniform_index,
                    {94, 0x41000040, 0x80004000, 0x003F0000, 0x3F0000BF});
    // Completes uniform 95 through another of the data registers. The three 9s would be uniform
    // 96, which does not exist: they are dropped, but the index still moves on to 97.
    run(list.stream(vertex + reg::unit::float_uniform_data + 7, Words{0, 0x400000, 9, 9, 9}));
    const ShaderUnit& unit = gpu.vertex_unit;
    CHECK(unit.float_uniforms[94] == Vec4{1, 2, 3, 4});
    CHECK(unit.float_uniforms[95] == Vec4{2, 0, -1, 1});
    CHECK(unit.float_uniform_index == 97);
    CHECK(unit.bool_uniforms == 0x1234);
    CHECK(unit.int_uniforms == std::array<u32, 4>{1, 2, 3, 4});
    CHECK(unit.entry_point == 0x123);
    CHECK(same_unit(gpu.geometry_unit, default_shader_unit()));

    const LogCapture log(base::LogLevel::trace);
    // The top bit of the index selects 32-bit floats, four words to a uniform. The first word is
    // `w`, so the NaN comes last in the log.
    run(List{}.write_from(geometry + reg::unit::float_uniform_index,
                          {0x80000003, 0x7FC00000, 0, 0, 0x3F800000}));
    CHECK(gpu.geometry_unit.float_uniforms[3][0] == 1);
    CHECK(log.has(
        "uniform c3 set to NaN [1, 0, 0, nan] from [7FC00000, 00000000, 00000000, 3F800000] (32 bit)"));
}

TEST_CASE_FIXTURE(Lists, "the vertex unit's program reaches the geometry unit until that has its own") {
    run(List{}.upload_program(vertex, {{1, 2}, {3}}));
    CHECK(same_unit(gpu.vertex_unit, gpu.geometry_unit));

    List list;
    // From here on, the geometry unit takes its own program, and the vertex unit's uploads no
    // longer reach it.
    list.write(reg::separate_geometry_program, 1).upload_program(geometry, {{4}, {5}});
    run(list.write_from(vertex + reg::unit::program_index, {4095, 6, 7})
            .write_from(vertex + reg::unit::descriptor_index, {127, 8, 9}));
    // The recorder hears of the vertex unit's words, even of 7 and 9, which fall behind the last
    // slot and are not stored. The geometry unit's 4 and 5 do not appear.
    CHECK(observed->text == "p1 p2 d3 p6 p7 d8 d9 ");
    CHECK(gpu.vertex_unit.program[0] == 1);
    CHECK(gpu.vertex_unit.program[4095] == 6);
    CHECK(gpu.vertex_unit.program_cursor == 4096);
    CHECK(gpu.vertex_unit.operand_descriptors[127] == 8);
    CHECK(gpu.geometry_unit.program[0] == 4);
    CHECK(gpu.geometry_unit.program[4095] == 0);
}

TEST_CASE_FIXTURE(Lists, "a program is decoded again only when a word of it changes") {
    // The draw decodes the program. Uploading the same words again must not throw that work away;
    // a single changed descriptor, below, must.
    run(List{}
            .upload_program(vertex, {{1, 2}, {3}})
            .write(reg::draw_arrays, 1)
            .upload_program(vertex, {{1, 2}, {3}}));
    CHECK(gpu.vertex_unit.program_info);
    run(List{}.upload_program(vertex, {{1, 2}, {4}}));
    CHECK(!gpu.vertex_unit.program_info);
}

TEST_CASE_FIXTURE(Lists, "lighting entries have a sign and a magnitude, and wrap within their table") {
    const List list = List{}
                          .write(reg::lighting_lut_index, 0x7000'03FF)
                          .stream(reg::lighting_lut_data, Words{0xFFFFFF, 0x800000, 0});
    run(list);
    // Running the list again stores what is already there, so it must not count as a change.
    run(list);
    const LightingLuts& luts = gpu.lighting_luts;
    CHECK(same_bytes(luts.tables[3][255], LutEntry{1, -1}));
    CHECK(same_bytes(luts.tables[3][0], LutEntry{0, -0.0f}));
    CHECK(registers[reg::lighting_lut_index] == 0x7000'0302);

    // There is no table 24. The index still moves on, but nothing is stored.
    run(List{}.write(reg::lighting_lut_index, 24 << 8).write(reg::lighting_lut_data, 1));
    CHECK(registers[reg::lighting_lut_index] == (24 << 8 | 1));
    // Entries 255 and 0 changed, the latter from 0 to -0. The third value wrote an entry that was
    // zero already.
    CHECK(luts.changes == 2);
    CHECK(luts.generations[3] == 2);
    CHECK(luts.generations[4] == 0);
}

TEST_CASE_FIXTURE(Lists, "fog and procedural entries have signed differences") {
    // The upper part is the value, 1024 / 2048 = 0.5. The low 13 bits are a two's complement
    // difference: 0x1C00 is -1024, or -0.5. The index counts on to 129 while the entry wraps to 0.
    run(List{}.write(reg::fog_lut_index, 127).stream(reg::fog_lut_data, Words{1024 << 13 | 0x1C00, 512}));
    CHECK(same_bytes(gpu.fog_lut.entries[127], LutEntry{0.5f, -0.5f}));
    CHECK(same_bytes(gpu.fog_lut.entries[0], LutEntry{0, 0.25f}));
    CHECK(registers[reg::fog_lut_index] == 129);
    CHECK(gpu.fog_lut.changes == 2);

    for (u32 table = 0; table < 16; ++table)
        run(List{}.write_from(reg::proctex_lut_index, {table << 8 | 127, 0x80FFFFFF, 1}));
    const ProctexLuts& luts = gpu.proctex_luts;
    for (const auto& map : {luts.noise, luts.rgb_map, luts.alpha_map})
        CHECK(same_bytes(map[127], LutEntry{1, -1.0f / 4095}));
    CHECK(luts.colors[127] == Vec4{255, 255, 255, 128});
    // Differences are signed bytes, doubled: 0xFF is -1 and gives -2, 0x80 is -128 and gives -256.
    CHECK(luts.color_differences[127] == Vec4{-2, -2, -2, -256});
    // One entry for each of the three maps and two for each of the two colour tables.
    CHECK(luts.changes == 3 + 2 * 2);
    CHECK(registers[reg::proctex_lut_index] == 0xF81);
}

TEST_CASE_FIXTURE(Lists, "random commands leave the same state in bulk as value by value") {
    std::mt19937 random(2);
    const auto below = [&](u32 end) { return static_cast<u32>(random() % end); };
    // Starting points close to the registers with side effects. With up to 15 added and 20 values,
    // a run from 0x2F0 can go past the end of the file, which both ways must treat alike.
    constexpr u32 near[] = {0xA8, 0xE0, 0x1C0, 0x228, 0x238, 0x280, 0x290, 0x2A0, 0x2B0, 0x2C0, 0x2D0, 0x2F0};
    Gpu single;
    for (u32 round = 0; round < 20000; ++round) {
        Words values(1 + below(20));
        for (u32& value : values) value = static_cast<u32>(random());
        // Three masks out of four are full; the others are random and may be empty. Half of the
        // commands write successive registers.
        const RegisterCommand command{near[below(std::size(near))] + below(16), values,
                                      below(4) ? 15 : below(16), below(2) == 0};
        write_registers(gpu, view, command);
        for (u32 i = 0; i < values.size(); ++i)
            write_register(single, view, command.id + (command.consecutive ? i : 0), values[i], command.mask);

        REQUIRE(gpu.registers == single.registers);
        // Registers are compared in every round, the larger state in one of fifty. A difference
        // there remains to be found later unless it is overwritten in between.
        if (round % 50 != 0) continue;
        REQUIRE((same_unit(gpu.vertex_unit, single.vertex_unit) &&
                 same_unit(gpu.geometry_unit, single.geometry_unit)));
        REQUIRE(
            (same_bytes(gpu.lighting_luts, single.lighting_luts) && same_bytes(gpu.fog_lut, single.fog_lut)));
        REQUIRE(
            (same_bytes(gpu.proctex_luts, single.proctex_luts) && same_bytes(gpu.counters, single.counters)));
    }
}

TEST_CASE("a list that draws survives damage to any of its words") {
    SceneRandom random(5);
    u32 drew = 0;
    for (u32 round = 0; round < 150; ++round) {
        RasterScene scene(16, 16);
        scene.set_texture(0, 8, 8, random.words(64));
        scene.set_light(4);
        scene.set_stage(0, CombinerOperation::multiply_add, 0x213);
        List list = scene.start_list(random.triangles(4, 1));
        list.draw_arrays(0, 12).write(reg::draw_elements, 1);
        // Damages four words, or fewer if one is hit twice: each time by flipping one bit or by
        // mixing in a whole random word. Headers, addresses and sizes are hit as well as values.
        for (u32 damage = 0; damage < 4; ++damage)
            list.words[random.below(list.words.size())] ^=
                random.one_in(2) ? random.word() : 1u << random.below(32);
        list.run(scene.gpu, scene.view);
        drew += scene.pixels() != Words(16 * 16);
    }
    // Guards the test itself: if damage nearly always kept the list from drawing, surviving it
    // would prove little.
    CHECK(drew > 20);
}
