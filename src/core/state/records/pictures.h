// The saved records of the cameras and of the colour converter.
#pragma once

#include "core/services/camera/cam.h"
#include "core/services/y2r/y2r.h"
#include "core/state/records/terms.h"

namespace core {

// Saves and loads the cameras, their ports and the converter's settings. Each `fields` serves both
// directions: `A` decides whether a call writes the member or fills it, so the order of the calls
// is the order in the file and must stay. An array, list or optional value given without a term
// goes through the `fields` of its element, as `contexts` does below.
template <class A, Like<CameraContext> T> void fields(A& a, T& context) {
    auto& [width, height, format, flip, effect] = context;
    a.u16(width);
    a.u16(height);
    saved::all(a, base::as::byte, format, flip, effect);
}

template <class A, Like<CameraSettings> T> void fields(A& a, T& camera) {
    auto& [contexts, active_context, frame_rate] = camera;
    a.array(contexts);
    a.u64(active_context);
    a.byte(frame_rate);
}

template <class A, Like<CameraBuffer> T> void fields(A& a, T& buffer) {
    auto& [address, size] = buffer;
    a.u32(address);
    a.u32(size);
}

template <class A, Like<CameraTrim> T> void fields(A& a, T& trim) {
    auto& [left, top, right, bottom] = trim;
    saved::all(a, base::as::z16, left, top, right, bottom);
}

// The calls follow the format, whatever the values: `trim` is saved even while `trimming` is off,
// so a rectangle that was set earlier outlasts a load.
template <class A, Like<CameraPort> T> void fields(A& a, T& port) {
    auto& [camera, capturing, receiving, next_capture, trimming, trim, transfer_bytes, next_vsync,
           vsync_times, events] = port;
    a.opt(camera, base::as::u64);
    a.flag(capturing);
    a.opt(receiving);
    a.opt(next_capture, base::as::u64);
    a.flag(trimming);
    fields(a, trim);
    a.u32(transfer_bytes);
    a.opt(next_vsync, base::as::u64);
    a.seq(vsync_times, base::as::u64);
    // One optional value holds the whole array of events, so a state has either all of them or
    // none.
    a.opt(events, saved::words);
}

template <class A, Like<CameraState> T> void fields(A& a, T& state) {
    auto& [cameras, ports] = state;
    a.array(cameras);
    a.array(ports);
}

template <class A, Like<Y2rTransfer> T> void fields(A& a, T& transfer) {
    auto& [address, transfer_unit, gap] = transfer;
    a.u32(address);
    a.u16(transfer_unit);
    a.u16(gap);
}

template <class A, Like<Y2rParams> T> void fields(A& a, T& y2r) {
    auto& [input_format, output_format, rotation, block_alignment, input_line_width, input_lines,
           coefficients, standard_coefficient, alpha, dithering, transfer_end_interrupt, sending_y, sending_u,
           sending_v, sending_yuyv, receiving, end_event] = y2r;
    saved::all(a, base::as::u32, input_format, output_format, rotation);
    a.flag(block_alignment);
    a.u32(input_line_width);
    a.u32(input_lines);
    a.array(coefficients, base::as::z32);
    a.u32(standard_coefficient);
    a.u32(alpha);
    saved::words(a, dithering);
    a.flag(transfer_end_interrupt);
    // The five transfers have no names in the file. Only their order tells them apart, so
    // `receiving` must stay last.
    saved::all(a, base::as::record, sending_y, sending_u, sending_v, sending_yuyv, receiving);
    a.opt(end_event, base::as::u32);
}

} // namespace core
