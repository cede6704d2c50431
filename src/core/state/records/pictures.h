// The saved records of the cameras and of the colour converter.
#pragma once

#include "core/services/camera/cam.h"
#include "core/services/y2r/y2r.h"
#include "core/state/records/terms.h"

namespace core {

template <class A, Like<CameraContext> T> void fields(A& a, T& context) {
    a.u16(context.width);
    a.u16(context.height);
    saved::all(a, base::as::byte, context.format, context.flip, context.effect);
}

template <class A, Like<CameraSettings> T> void fields(A& a, T& camera) {
    a.array(camera.contexts);
    a.u64(camera.active_context);
    a.byte(camera.frame_rate);
}

template <class A, Like<CameraBuffer> T> void fields(A& a, T& buffer) {
    a.u32(buffer.address);
    a.u32(buffer.size);
}

template <class A, Like<CameraPort> T> void fields(A& a, T& port) {
    a.opt(port.camera, base::as::u64);
    a.flag(port.capturing);
    a.opt(port.receiving);
    a.opt(port.next_capture, base::as::u64);
    a.flag(port.trimming);
    saved::all(a, base::as::z16, port.trim.left, port.trim.top, port.trim.right, port.trim.bottom);
    a.u32(port.transfer_bytes);
    a.opt(port.next_vsync, base::as::u64);
    a.seq(port.vsync_times, base::as::u64);
    a.opt(port.events, saved::words);
}

template <class A, Like<CameraState> T> void fields(A& a, T& state) {
    a.array(state.cameras);
    a.array(state.ports);
}

template <class A, Like<Y2rTransfer> T> void fields(A& a, T& transfer) {
    a.u32(transfer.address);
    a.u16(transfer.transfer_unit);
    a.u16(transfer.gap);
}

template <class A, Like<Y2rParams> T> void fields(A& a, T& y2r) {
    saved::all(a, base::as::u32, y2r.input_format, y2r.output_format, y2r.rotation);
    a.flag(y2r.block_alignment);
    a.u32(y2r.input_line_width);
    a.u32(y2r.input_lines);
    a.array(y2r.coefficients, base::as::z32);
    a.u32(y2r.standard_coefficient);
    a.u32(y2r.alpha);
    saved::words(a, y2r.dithering);
    a.flag(y2r.transfer_end_interrupt);
    saved::all(a, base::as::record, y2r.sending_y, y2r.sending_u, y2r.sending_v, y2r.sending_yuyv,
               y2r.receiving);
    a.opt(y2r.end_event, base::as::u32);
}

} // namespace core
