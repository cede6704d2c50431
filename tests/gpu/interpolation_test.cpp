// Which draws are matched from one picture to the next, and which of their uniforms are blended.
#include <doctest/doctest.h>

#include <optional>

#include "gpu/interpolation/interpolator.h"
#include "support/shader_assembler.h"

using namespace gpu;

namespace {

/// The position comes from c0 and from c90 on by an index; the color from c1, c95 and by the same index.
constexpr u32 place = 0, color = 1, indexed = 91, also_color = 95;

using Places = std::vector<f32>;
// Stands for a null result. It works as a marker because no blend expected from picture() is -1.
constexpr f32 not_blended = -1;

// One shader, its registers and an interpolator that lives through the whole case. Tests change a
// uniform, call draw() for each object and end the picture, which makes its draws the ones that
// the next picture is matched with.
struct Pictures {
    Pictures() {
        registers[reg::output_map_count] = 2;
        registers[reg::output_map] = 0x03020100;
        registers[reg::output_map + 1] = 0x0B0A0908;
    }

    const FloatUniforms* draw(const ShaderUnit* geometry_unit = nullptr) {
        return interpolate_draw_uniforms(interpolator, registers, unit, geometry_unit, wanted);
    }

    /// One draw for each value of the uniform. Gives that uniform's values in the picture in between.
    Places picture(const Places& values, u32 uniform = place) {
        Places between;
        for (const f32 value : values) {
            // The value stays in the unit after the picture ends, so a later picture that varies
            // another uniform still draws with the last one set here.
            unit.float_uniforms[uniform][2] = value;
            const FloatUniforms* blended = draw();
            between.push_back(blended ? (*blended)[uniform][2] : not_blended);
        }
        report = end_interpolation_frame(interpolator);
        return between;
    }

    Registers registers{};
    ShaderUnit unit = unit_with_program(
        assemble_shader("Mov r0 c90[a0.x]; Add o0 c0 r0; Add r1 c1 r0; Add o1 c95 r1; End"));
    FrameInterpolator interpolator;
    InterpolationReport report;
    bool wanted = true;
};

} // namespace

TEST_CASE_FIXTURE(Pictures,
                  "like draws are matched with the nearest that is free, in whatever order they come") {
    CHECK(picture({100, 200, 300}) == Places(3, not_blended));
    // 210 pairs with 200 and 110 with 100. 300 finds its equal, which counts as matched but leaves
    // nothing to blend, and 111 comes too late, as no earlier draw is free.
    CHECK(picture({210, 300, 110, 111}) == Places{205, not_blended, 105, not_blended});
    CHECK(report == InterpolationReport{.draws = 4, .matched = 3, .blended = 2});

    // Doctest runs the whole case anew for each subcase, so each one starts from the four draws
    // above with a fresh fixture.
    SUBCASE("but not with other vertices, or with those of the picture before last") {
        ++registers[reg::vertex_count];
        CHECK(picture({212}) == Places{not_blended});
        --registers[reg::vertex_count];
        CHECK(picture({212}) == Places{not_blended});
        CHECK(report.matched == 0);
    }
    SUBCASE("and only nearby among many") {
        // Among 32 draws 902 finds 900 in place 16 and gives 901. Among 33 it is paired with a
        // draw at 1000, giving 951, though both 990 and 900 are closer in value.
        for (const size_t count : {32, 33}) {
            Places many(count, 1000);
            many[15] = 990;
            many[16] = 900;
            // An empty picture in between leaves the many draws without anything to be matched
            // with, so they start without a past.
            picture({});
            picture(many);
            CHECK(picture({902}) == Places{count == 32 ? 901.f : 951.f});
        }
    }
    SUBCASE("whatever program was in the unit before") {
        // A word far behind the program's End changes, and the unit is prepared again. The draw
        // must still count as the same one: (210 + 212) / 2 = 211.
        unit.program[100] = 5;
        unit.program_info.reset();
        prepare_shader_unit(unit);
        CHECK(picture({212}) == Places{211});
    }
    SUBCASE("and recorded also while nothing is wanted") {
        wanted = false;
        CHECK(picture({220}) == Places{not_blended});
        wanted = true;
        CHECK(picture({230}) == Places{225});
    }
}

TEST_CASE_FIXTURE(Pictures,
                  "a row of like things is shown half-way, however fast it gets and whatever enters it") {
    // At full speed a thing moves 12, more than half the gap of 20. Its neighbour's old place is
    // then only 8 away, so taking the nearest would pair the wrong things.
    constexpr f32 gap = 20, width = 200;
    for (const f32 speed : {6, 12, -12}) {
        CAPTURE(speed);
        interpolator = {};
        f32 moved = 0;
        for (int number = 0; number < 40; ++number) {
            // The speed builds up over ten pictures, so at 12 the step grows by 1.2 each time.
            const f32 step = speed * std::min(number, 10) / 10;
            moved += step;
            // Both eyes are drawn in one picture.
            for (const f32 eye : {0, 4}) {
                for (f32 x = std::fmod(moved, gap) + gap; x < width; x += gap) {
                    unit.float_uniforms[place][0] = (x + eye) / width;
                    const FloatUniforms* blended = draw();
                    // A thing that has just come in has no earlier place to be blended with, and
                    // one that stands may give null, so neither is checked.
                    const bool was_there = x - step >= gap && x - step < width;
                    if (step != 0 && was_there)
                        CHECK((blended ? (*blended)[place][0] * width - eye : 0) ==
                              doctest::Approx(x - step / 2));
                }
            }
            end_interpolation_frame(interpolator);
        }
    }
}

TEST_CASE_FIXTURE(Pictures,
                  "like things that start, turn or stop at once are shown half-way from the first step on") {
    using Place = std::optional<std::array<f32, 2>>;
    // A group is a function from a thing and a picture number to a place, or to nothing while the
    // thing is not shown. It depends on no earlier call, so the loop can ask it for the previous
    // picture too, even number -1.
    struct Group {
        const char* name;
        int things;
        Place (*place)(f32 thing, int number);
    };
    const Group groups[] = {
        {"two shots", 2,
         [](f32 thing, int number) {
             return Place{{16 * thing, -8.0f * number}};
         }},
        {"a row that falls", 8,
         [](f32 thing, int number) {
             // The first move is 20 downwards while the neighbours are only 12 apart.
             return Place{{12 * thing, 20.0f * std::max(number - 5, 0)}};
         }},
        {"letters that hop", 8,
         [](f32 thing, int number) {
             return Place{{8 * thing, 12.0f * (number % 2)}};
         }},
        {"a menu that slides in, and a bar that was there", 5,
         [](f32 thing, int number) {
             if (thing == 0) return Place{{-196, -116}};
             // Thing 0 is the bar that stands. The others first appear in picture 5 at x = 200,
             // slide 25 a picture and stop at 0.
             return number < 5 ? Place{} : Place{{200 - 25.0f * std::min(number - 5, 8), 14 * thing}};
         }},
        {"text that falls with its shadow", 16,
         [](f32 thing, int number) {
             // Odd things are shadows, one unit right of and below the letter before them.
             const f32 shadow = std::fmod(thing, 2.0f);
             return Place{{6 * thing - 5 * shadow, 16.0f * std::max(number - 5, 0) + shadow}};
         }},
        {"a map of single tiles that scrolls", 84,
         [](f32 thing, int number) {
             const f32 row = std::floor(thing / 14), column = thing - 14 * row;
             // In picture 6 column 0 goes from -36 to -41 and drops out while column 11 comes in
             // at 399. The number of draws stays the same, but each place in the order now belongs
             // to the next tile.
             const f32 x = 40 * column - 36 - 5.0f * std::max(number - 5, 0);
             return x > -40 && x < 400 ? Place{{x, 40 * row}} : Place{};
         }},
        {"a map that scrolls the other way, up", 90,
         [](f32 thing, int number) {
             const f32 row = std::floor(thing / 9), column = thing - 9 * row;
             // Row 3 stands at -48, just hidden, and comes in with the first step. Its nine tiles
             // are drawn before the others and push them all back in the order.
             const f32 y = 48 * row - 192 + 5.0f * std::max(number - 5, 0);
             return y > -48 && y < 240 ? Place{{48 * column, y}} : Place{};
         }},
        {"twin shots in rapid fire", 40,
         [](f32 thing, int number) {
             // A pair leaves in every picture and moves 12 in each, so a new pair appears at
             // almost the place where the one before it was. The nearest earlier draw is then the
             // wrong shot.
             const f32 shot = std::floor(thing / 2), y = 200 - 12 * (number - shot);
             return y > 80 && y <= 200 ? Place{{180 + 60 * std::sin(shot / 10) + 10 * (thing - 2 * shot), y}}
                                       : Place{};
         }},
        {"a row that speeds up, behind others of its kind that stand", 80,
         [](f32 thing, int number) {
             if (thing < 6) return Place{{12 * thing, -90}};
             // The step grows by a tenth each picture and stays at 1 from picture 10 on. The two
             // formulas join without a jump: 4.5 at 9 and 5.5 at 10.
             const f32 steps = number < 10 ? number * (number + 1) / 20.0f : number - 4.5f;
             const f32 x = 20 * (thing - 50) + 12 * steps;
             return std::abs(x) > 110 ? Place{} : Place{{x, 90}};
         }},
    };
    for (const Group& group : groups) {
        INFO(std::string(group.name));
        interpolator = {};
        for (int number = 0; number < 20; ++number) {
            for (int thing = 0; thing < group.things; ++thing) {
                const Place from = group.place(thing, number - 1), to = group.place(thing, number);
                if (!to) continue;
                Vec4& now = unit.float_uniforms[place];
                now = {to->at(0) / 200, to->at(1) / 120};
                const FloatUniforms* blended = draw();
                if (number == 0 || !from || from == to) continue;
                CAPTURE(number);
                CAPTURE(thing);
                // Without a blend the current place is what would be shown, and that fails the
                // checks below because the thing has moved.
                const Vec4& shown = blended ? (*blended)[place] : now;
                CHECK(200 * shown[0] == doctest::Approx((from->at(0) + to->at(0)) / 2));
                CHECK(120 * shown[1] == doctest::Approx((from->at(1) + to->at(1)) / 2));
            }
            end_interpolation_frame(interpolator);
        }
    }
}

TEST_CASE_FIXTURE(Pictures, "steady motion is blended and a jump is not") {
    picture({0});
    CHECK(picture({0.5f}) == Places{0.25f});
    CHECK(picture({1.5f}) == Places{1});
    CHECK(picture({3}) == Places{2.25f});
    CHECK(picture({50}) == Places{not_blended});
    CHECK(report == InterpolationReport{.draws = 1, .matched = 1, .fresh_rejections = 1});
    // The step of 47 repeats the one just rejected, so it now counts as steady motion: (50 + 97) /
    // 2 = 73.5.
    CHECK(picture({97}) == Places{73.5f});
    CHECK(picture({0}) == Places{not_blended});
    CHECK(report == InterpolationReport{.draws = 1, .matched = 1, .repeated_rejections = 1});

    // Each step is -97 again, like the last jump. After these steady pictures a new jump is
    // counted as fresh and no longer as repeated.
    for (const f32 steady : {-97, -194, -291, -388}) picture({steady});
    picture({0});
    CHECK(report.fresh_rejections == 1);
}

TEST_CASE_FIXTURE(Pictures, "only what places a vertex is blended, and no index") {
    picture({0});
    CHECK(picture({0.1f}, color) == Places{not_blended});
    CHECK(picture({0.1f}, also_color) == Places{not_blended});
    CHECK(picture({0.25f}, indexed) == Places{not_blended});
    CHECK(picture({0.35f}, indexed).front() == doctest::Approx(0.3));

    // When one uniform is blended, the others keep this picture's values, however far they have jumped.
    unit.float_uniforms[place][2] = 0.5f;
    // Neither uniform may be blended here, so both must come back as 77.7 beside the blended
    // place.
    unit.float_uniforms[color][2] = unit.float_uniforms[indexed][2] = 77.7f;
    FloatUniforms expected = unit.float_uniforms;
    expected[place][2] = 0.25f;
    const FloatUniforms* blended = draw();
    REQUIRE(blended);
    CHECK(*blended == expected);
}

TEST_CASE_FIXTURE(Pictures, "a draw with a geometry program counts as matched and is never blended") {
    draw(&unit);
    end_interpolation_frame(interpolator);
    unit.float_uniforms[place][0] = 0.25f;
    CHECK_FALSE(draw(&unit));
    // The picture before had one such draw, so only one of these two can be matched.
    CHECK_FALSE(draw(&unit));
    CHECK(end_interpolation_frame(interpolator) == InterpolationReport{.draws = 2, .matched = 1});
}

TEST_CASE_FIXTURE(Pictures, "a picture that never ends does not fill the memory") {
    for (u32 count = 0; count < 20'000; ++count) draw();
    // The draws are alike and gather under one key. Fewer entries than draws shows that the list
    // is bounded even when no picture ends.
    CHECK(interpolator.current.begin()->second.size() < 20'000);
}
