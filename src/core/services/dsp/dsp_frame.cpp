/*
 * Runs one audio frame: the region is picked once, so voices and mixer agree on it, and the
 * finished samples join those still waiting for the host.
 */
#include "core/services/dsp/dsp_render.h"
#include "core/services/dsp/dsp_service.h"

namespace core {

namespace {

constexpr size_t max_host_samples = 32768;

} // namespace

void dsp_frame_tick(DspState& dsp, memory::Memory& memory) {
    if (!dsp.running) return;
    const DspRegion region = pick_dsp_region(memory);
    const DspFrame frame =
        mix_dsp_output(dsp.mixer, memory, region, process_dsp_voices(dsp.voices, memory, region));

    HostSampleBuffer& samples = dsp.host_samples;
    samples.insert(samples.end(), frame.begin(), frame.end());
    // The oldest samples are dropped first.
    if (samples.size() > max_host_samples) samples.erase(samples.begin(), samples.end() - max_host_samples);
}

} // namespace core
