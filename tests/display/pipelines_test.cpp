// How pipelines and translated programs are built, found and kept. Lavapipe keeps nothing in a pipeline
// cache, so a stand-in for a driver that does takes its place here.
#include <doctest/doctest.h>

#include <future>
#include <random>
#include <set>

#include "base/bytes.h"
#include "base/files.h"
#include "base/guarded.h"
#include "display/hardware/pipelines/cache_file.h"
#include "display/hardware/pipelines/pipeline_store.h"
#include "support/eventually.h"
#include "support/log_capture.h"
#include "support/shader_assembler.h"
#include "support/vulkan.h"

using namespace display;
using namespace std::chrono_literals;

namespace {

/// It knows a pipeline by its alpha test, or as generic. Its cache is a header and a byte for each of them.
struct FakeDriver {
    // Goes in front of the cached names whenever the cache is saved. The fixture fills it with the
    // ids of the open device, so a saved file looks like one from this very GPU.
    VkPipelineCacheHeaderVersionOne header{};
    std::set<u8> cached;
    u32 compiles = 0, living_pipelines = 0;
    // 0xFF is neither `generic` nor an alpha test that these tests draw with, so nothing fails
    // until a test sets another name here.
    u8 fails_to_compile = 0xFF;
};
base::Guarded<FakeDriver> driver;

constexpr u8 generic = 0x80;

/// The handle holds what the pipeline is known by.
VkResult create_pipelines(VkDevice, VkPipelineCache, u32, const VkGraphicsPipelineCreateInfo* info,
                          const VkAllocationCallbacks*, VkPipeline* made) {
    // Relies on the fragment shader being the second stage, with its `FragmentWords` passed whole
    // as specialization data.
    const auto& words = *static_cast<const FragmentWords*>(info->pStages[1].pSpecializationInfo->pData);
    const u8 name = words.generic ? generic : static_cast<u8>(words.alpha_test);
    return driver.with([&](FakeDriver& fake) {
        if (!fake.cached.contains(name)) {
            // A miss under this flag returns before anything is counted, so asking whether a
            // pipeline is cached does not show up in `compiles`.
            if (info->flags & VK_PIPELINE_CREATE_FAIL_ON_PIPELINE_COMPILE_REQUIRED_BIT)
                return VK_PIPELINE_COMPILE_REQUIRED;
            // Counted before the failure below, so that a failed attempt shows up in the count as
            // well.
            ++fake.compiles;
            if (name == fake.fails_to_compile) return VK_ERROR_OUT_OF_DEVICE_MEMORY;
            fake.cached.insert(name);
        }
        ++fake.living_pipelines;
        *made = reinterpret_cast<VkPipeline>(uintptr_t{name});
        return VK_SUCCESS;
    });
}

VkResult create_cache(VkDevice, const VkPipelineCacheCreateInfo* info, const VkAllocationCallbacks*,
                      VkPipelineCache* made) {
    const std::span bytes(static_cast<const u8*>(info->pInitialData), info->initialDataSize);
    driver.with([&](FakeDriver& fake) {
        // A new cache knows nothing but what it is given. Without this, names from before a
        // restart would survive in the global `driver`, and the file would prove nothing.
        fake.cached.clear();
        // Skips the header without a look at the length, so data that is not empty must hold at
        // least those 32 bytes. The store has to turn shorter files away before they get here.
        if (!bytes.empty()) fake.cached.insert(bytes.begin() + sizeof fake.header, bytes.end());
    });
    *made = reinterpret_cast<VkPipelineCache>(1);
    return VK_SUCCESS;
}

// Serves both calls of the usual Vulkan pair: with null `data` it tells the size alone, and with a
// buffer it fills that too. One cached pipeline makes 33 bytes.
VkResult get_cache_data(VkDevice, VkPipelineCache, size_t* size, void* data) {
    return driver.with([&](const FakeDriver& fake) {
        std::vector<u8> bytes;
        base::append(bytes, fake.header);
        bytes.insert(bytes.end(), fake.cached.begin(), fake.cached.end());
        if (data) std::ranges::copy(bytes, static_cast<u8*>(data));
        *size = bytes.size();
        return VK_SUCCESS;
    });
}

PipelineKey key_named(u32 name) {
    return {.fragment_words = {.alpha_test = name}};
}

u32 compiles() {
    return driver.with([](const FakeDriver& fake) { return fake.compiles; });
}

struct Pipelines : ValidatedVulkan {
    Pipelines() {
        const VkPhysicalDeviceProperties& gpu = device->properties;
        VkPipelineCacheHeaderVersionOne header{32, VK_PIPELINE_CACHE_HEADER_VERSION_ONE, gpu.vendorID,
                                               gpu.deviceID};
        std::ranges::copy(gpu.pipelineCacheUUID, header.pipelineCacheUUID);
        // `driver` is global and outlives a test, so the counts, the cached names and the chosen
        // failure all go back to their defaults here.
        driver.with([&](FakeDriver& fake) { fake = {header}; });
        device->cache_control = true;
        // With dynamic blending the store builds generic pipelines ahead, which would upset the
        // compile counts that most of these tests check.
        device->dynamic_blend = false;
        device->vk.vkCreateGraphicsPipelines = create_pipelines;
        device->vk.vkDestroyPipeline = [](auto...) {
            driver.with([](FakeDriver& fake) { --fake.living_pipelines; });
        };
        device->vk.vkCreatePipelineCache = create_cache;
        device->vk.vkDestroyPipelineCache = [](auto...) {};
        device->vk.vkGetPipelineCacheData = get_cache_data;
    }

    ~Pipelines() {
        // The members are destroyed after this body, so the store must go by hand before its
        // pipelines can be counted as gone.
        store.reset();
        CHECK(driver.with([](const FakeDriver& fake) { return fake.living_pipelines; }) == 0);
    }

    /// Makes a new store, as the start of a title does.
    void restart() {
        // The old store saves its cache as it goes. Assigning alone would create the new one
        // first, which would then read the file before it was written.
        store.reset();
        store = *PipelineStore::create(*device, settings, pipeline_cache_path(0xABC));
    }

    /// The name of the pipeline that a draw gets.
    uintptr_t draw(u32 name) {
        // Finished builds are taken in here, on the thread that draws. Until then `find_pipeline`
        // keeps returning the generic pipeline, however long ago the build ended.
        store->install_compiled_programs();
        return reinterpret_cast<uintptr_t>(*store->find_pipeline(key_named(name), false));
    }

    const TempFolder folder;
    // Sends the cache path into the temporary folder, away from the user's real one.
    const ScopedVariable local{"LOCALAPPDATA", base::path_to_text(folder.path)};
    const std::filesystem::path file = folder / "morvek/pipelines/0000000000000ABC.bin";
    const LogCapture log{base::LogLevel::debug};
    const std::shared_ptr<RendererDevice> device = open_device();
    RendererSettings settings;
    std::unique_ptr<PipelineStore> store;
};

} // namespace

TEST_CASE_FIXTURE(Pipelines,
                  "a pipeline is compiled behind the draws once, and comes from the file at the next start") {
    restart();
    CHECK(draw(1) == generic);
    CHECK(eventually([&] { return draw(1) == 1; }));
    // One compile for the generic pipeline and one for pipeline 1, though the loop above may have
    // asked for it many times.
    CHECK(compiles() == 2);

    restart();
    // The very first draw gets it now: the file brought back its name, so the driver has it
    // without compiling.
    CHECK(draw(1) == 1);
    CHECK(compiles() == 2);
    CHECK(log.count("took pipeline 1 from the cache") == 1);
    // A single entry shows that saving leaves no half-written file beside the real one.
    CHECK(base::list_folder(file.parent_path())->size() == 1);
    CHECK(log.has("kept 0 KB of pipelines"));
}

TEST_CASE_FIXTURE(Pipelines,
                  "a pipeline that cannot be compiled is tried once, and the generic one draws for it") {
    driver.with([](FakeDriver& fake) { fake.fails_to_compile = 1; });
    restart();
    CHECK(eventually([&] { return draw(1) == generic && log.has("drawing through the generic one"); }));
    CHECK(draw(1) == generic);
    store.reset();
    // The generic pipeline and the one failed attempt. A retry by the later draws would make it
    // three or more.
    CHECK(compiles() == 2);
}

TEST_CASE_FIXTURE(Pipelines,
                  "a title that changes its state faster than it is compiled leaves a bounded queue") {
    restart();
    constexpr u32 states = 3 * max_unfinished_builds;
    const auto find = [&](u32 state) {
        return *store->find_pipeline({.fragment_words = {.buffer_update = state, .alpha_test = 1}}, false);
    };
    // Every build stays unfinished for as long as nothing is installed.
    device->cache_control = false;
    const VkPipeline fallback = find(0);
    for (u32 state = 1; state < states; ++state) find(state);
    const auto built = [&] { return log.count("while drawing went on"); };
    REQUIRE(eventually([&] { return built() >= max_unfinished_builds; }));
    const gpu::ShaderUnit unit = unit_with_program(assemble_shader("Mov o0 v0; End"));
    // A queued job holds a reference to the program's info. The unchanged count below shows that
    // the full queue did not take this program in.
    const long holders = unit.program_info.use_count();
    store->find_vertex_program(unit, {});
    CHECK(unit.program_info.use_count() == holders);
    // The wait above accepts more than the limit, so this exact check is what would catch an
    // overrun.
    CHECK(built() == max_unfinished_builds);

    // What had to wait is asked for by a later draw.
    CHECK(eventually([&] {
        store->install_compiled_programs();
        return store->find_vertex_program(unit, {}).module && find(states - 1) != fallback;
    }));
}

TEST_CASE_FIXTURE(Pipelines, "generic pipelines are built ahead where blending is dynamic") {
    device->dynamic_blend = true;
    for (const u32 expected : {16, 32}) {
        settings.gpu_shading = expected == 32;
        // The log keeps the lines of both rounds, so the second one has to count from where the
        // first ended: 16, then 16 + 32 = 48.
        const size_t before = log.count("while drawing went on");
        restart();
        REQUIRE(eventually([&] { return log.count("while drawing went on") == before + expected; }));
    }
    // The listed keys are the very ones that draws fall back on.
    std::unordered_set<PipelineKey, PipelineKeyHash> fallbacks;
    for (const PipelineKey& key : list_pipeline_keys(true)) {
        CHECK(generic_key(key) == key);
        fallbacks.insert(key);
    }
    // The set drops duplicates, so 32 entries mean that all the listed keys differ.
    CHECK(fallbacks.size() == 32);
}

TEST_CASE_FIXTURE(Pipelines,
                  "a cache file that is foreign, cut short or too large never reaches the driver") {
    // A draw now waits for its own pipeline and needs no generic one, so a rejected file costs
    // exactly one compile.
    settings.wait_for_shaders = true;
    restart();
    draw(1);
    store.reset();
    const std::vector<u8> good = *base::read_file(file);
    // Bytes 0, 4, 8 and 12 begin the header's size, version, vendor and device, and 31 ends its
    // UUID. 99 lies past the end and stands for a file cut to 20 bytes, less than a header.
    for (const size_t damaged : {0, 4, 8, 12, 31, 99}) {
        std::vector<u8> bytes = good;
        if (damaged < bytes.size()) bytes[damaged] ^= 0x40;
        if (damaged == 99) bytes.resize(20);
        REQUIRE(base::write_file(file, bytes));
        const u32 before = compiles();
        restart();
        draw(1);
        CHECK_MESSAGE(compiles() == before + 1, "byte ", damaged);
        store.reset();
    }

    // One byte more than the 64 MB that are allowed.
    REQUIRE(base::set_file_size(file, (64 << 20) + 1));
    REQUIRE(base::write_file(folder / "morvek/pipelines.bin", good));
    restart();
    CHECK(log.has("the 64 MB of pipelines in"));
    CHECK(!base::path_exists(file));
    CHECK(!base::path_exists(folder / "morvek/pipelines.bin"));

    // A folder that holds something stands in the file's way.
    REQUIRE(base::create_folders(file / "inside"));
    store.reset();
    CHECK(log.has("could not save the pipeline cache to"));
    // The one entry is the folder itself, so the failed save has cleaned up after itself.
    CHECK(base::list_folder(file.parent_path())->size() == 1);
}

TEST_CASE_FIXTURE(Pipelines,
                  "programs with the same translation share a module, and one without any is interpreted") {
    settings.wait_for_shaders = true;
    restart();
    gpu::OutputMapTable outputs{0, 1, 2, 3};
    const auto find = [&](const std::string& text) {
        return store->find_vertex_program(unit_with_program(assemble_shader(text)), outputs);
    };
    const VertexProgram first = find("Mov o0 v0; End");
    CHECK(first.source == VertexSource::translated_program);
    // What follows `End` is never reached, so both texts translate to the same thing although
    // their words differ.
    CHECK(find("Mov o0 v0; End; Mov o0 v1").module == first.module);
    outputs[4] = 2;
    CHECK(find("Mov o0 v0; End").module != first.module);

    // Without an `End` it runs on through all 4,096 words.
    for (int draws = 0; draws < 2; ++draws) CHECK(find("Mov o0 v0").source == VertexSource::generic_program);
    // Two draws but one line: the refusal is remembered, and the program is not analysed again.
    CHECK(log.count("could not be used, 4096 reachable instructions, more than 1024, interpreting it") == 1);
}

TEST_CASE_FIXTURE(Pipelines,
                  "programs that take turns in one unit are translated once, whatever their order") {
    settings.wait_for_shaders = true;
    restart();
    gpu::ShaderUnit unit;
    std::mt19937 random;
    constexpr u32 programs = 20;
    for (u32 draw = 0; draw < 400; ++draw) {
        // The first 20 draws bring in every program once, and the rest pick at random. The
        // generator has its default seed, so each run takes the same order.
        const u32 number = draw < programs ? draw : random() % programs;
        std::string text;
        // Gives the programs different lengths: number 5 gets 35 of these lines, and number 6 gets
        // 42 % 40 = 2.
        for (u32 i = 0; i < 7 * number % 40; ++i) text += "Add r0 c0 r0;";
        const ShaderCode code = assemble_shader(text + fmt::format("Add o0 c{} r0; End", number));
        std::ranges::copy(code.words, unit.program.begin());
        std::ranges::copy(code.descriptors, unit.operand_descriptors.begin());
        // The info belongs to the program that was there before. It must go before
        // `prepare_shader_unit`, or the unit could be looked up as its predecessor.
        unit.program_info.reset();
        prepare_shader_unit(unit);
        CHECK(store->find_vertex_program(unit, {}).module);
    }
    CHECK(log.count("translated program") == programs);
}

TEST_CASE_FIXTURE(Pipelines, "a translation that throws or is malformed becomes an error of its job") {
    const DrawShaders shaders;
    const auto error_with = [&](decltype(ProgramJob::translate) translate) {
        const ProgramJob job{{0xAB, 7}, unit_with_program({}).program_info, translate};
        return std::get<ProgramBuilt>(build_program_pipeline({*device, shaders}, job)).spirv.error().message;
    };
    // The return type has to be spelled out, since a lambda that only throws would be taken to
    // return void.
    CHECK(error_with([](const auto&, u32, const auto&) -> base::Result<std::string> {
              throw std::bad_alloc();
          }) == "the translation panicked");
    CHECK(log.has("program 00000000000000AB from 7 stays interpreted, the translation panicked"));
    // `nothing` is not declared, so the translation itself succeeds and it is the GLSL compiler
    // that refuses the text.
    CHECK(error_with([](const auto&, u32, const auto&) -> base::Result<std::string> {
              return "#version 450\nvoid main() { nothing; }";
          }).find("translated vertex shader") != std::string::npos);
}

TEST_CASE("the pool builds programs first, then what is built ahead, then the newest request; and saves when "
          "idle") {
    std::promise<void> busy, may_go_on;
    base::Guarded<std::vector<u32>> done;
    const auto note = [&](u32 name) { done.with([&](auto& names) { names.push_back(name); }); };
    const auto build = [&](const BuildJob& job) -> BuildResult {
        const auto* program = std::get_if<ProgramJob>(&job);
        const u32 name =
            program ? program->key.entry_point : std::get<PipelineJob>(job).key.fragment_words.alpha_test;
        // Job 0 holds the single worker here until everything else is queued. The order that
        // follows is then the pool's choice and not a matter of timing.
        if (name == 0) busy.set_value(), may_go_on.get_future().wait();
        note(name);
        return ProgramBuilt{{}, base::Error{}};
    };
    constexpr u32 saved = 99;
    const auto names = [&] { return done.with([](const auto& all) { return all; }); };
    {
        BuildPool pool({build, [&] { note(saved); }, 0s}, 1);
        pool.queue(ProgramJob{{0, 0}});
        // Without this wait the worker might find the later jobs already queued and start with one
        // of those.
        busy.get_future().wait();
        for (const u32 name : {6, 5}) pool.queue(PipelineJob{key_named(name)});
        for (const u32 name : {3, 4}) pool.queue_pipeline_job({key_named(name)});
        // The jobs were queued in nearly the reverse of the expected order: 6 and 5 swap as the
        // newest goes first, 3 and 4 keep their order, and the programs overtake them all.
        for (const u32 name : {1, 2}) pool.queue(ProgramJob{{0, name}});
        may_go_on.set_value();
        // Jobs 0 to 6 and the save that follows once the queue is empty.
        REQUIRE(eventually([&] { return names().size() == 8; }));
        pool.queue(ProgramJob{{0, 7}});
        REQUIRE(eventually([&] { return names().size() >= 9; }));
    }
    // The pool is gone by now, so nothing can be added any more. The list ends with 7: a program
    // built after the save calls for no second one.
    CHECK(names() == std::vector<u32>{0, 1, 2, 3, 4, 5, 6, saved, 7});
    // Even 0 cores, which the standard library reports when it cannot tell, must give one thread.
    for (const auto& [cores, threads] : {std::pair{0, 1}, {2, 1}, {4, 2}, {16, 3}})
        CHECK(build_thread_count(cores) == threads);
}
