"""Reads a saved state from the tables of its format, and shares nothing with the program's own code.

A term is a function of a cursor. Records become dictionaries, whose names are those of the tables.
"""

import struct
import zlib
from pathlib import Path

import lz4.block


class Cursor:
    def __init__(self, data: bytes):
        self.data, self.at = data, 0

    def take(self, size: int) -> bytes:
        assert self.at + size <= len(self.data), "the data ends early"
        self.at += size
        return self.data[self.at - size:self.at]

    def at_end(self) -> bool:
        return self.at == len(self.data)


def fixed(layout):
    return lambda cursor: struct.unpack(layout, cursor.take(struct.calcsize(layout)))[0]


def varint(width):
    def read(cursor):
        value = shift = 0
        while (group := byte(cursor)) & 0x80:
            value, shift = value | (group & 0x7F) << shift, shift + 7
        assert group or not shift, "not the shortest form"
        value |= group << shift
        assert value < 1 << width, "too wide"
        return value
    return read


def zigzag(width):
    return lambda cursor: (coded := varint(width)(cursor)) >> 1 ^ -(coded & 1)


def flag(cursor):
    return (False, True)[byte(cursor)]


def optional(term):
    return lambda cursor: term(cursor) if flag(cursor) else None


def array(count, term):
    return lambda cursor: [term(cursor) for _ in range(count)]


def sequence(term, exactly=None):
    def read(cursor):
        count = u64(cursor)
        assert exactly in (None, count), f"{count} elements in place of {exactly}"
        return array(count, term)(cursor)
    return read


def values(*terms):
    return lambda cursor: tuple(term(cursor) for term in terms)


def mapping(key, value):
    return lambda cursor: dict(sequence(values(key, value))(cursor))


def record(**fields):
    return lambda cursor: {name: term(cursor) for name, term in fields.items()}


def tag(count):
    return lambda cursor: range(count)[u32(cursor)]


def variants(**kinds):
    def read(cursor):
        name = list(kinds)[u32(cursor)]
        return {"kind": name, **kinds[name](cursor)}
    return read


def blob(cursor):
    return cursor.take(u64(cursor))


def rest(cursor):
    return cursor.take(len(cursor.data) - cursor.at)


def string(cursor):
    return blob(cursor).decode("utf-8")


def mac(cursor):
    return cursor.take(6)


def words(names):
    return {name: u32 for name in names.split()}


byte, f32, f64 = fixed("B"), fixed("<f"), fixed("<d")
u16, u32, u64, i16, i32 = varint(16), varint(32), varint(64), zigzag(16), zigzag(32)
maybe_u32, maybe_u64 = optional(u32), optional(u64)
pair, triple, vec4 = array(2, u32), array(3, u32), array(4, f32)

PSR = record(n=flag, z=flag, c=flag, v=flag, q=flag, ge=byte, e=flag, a=flag, i=flag, f=flag, t=flag, mode=tag(7))
CPU = record(
    r=array(16, u32), cpsr=PSR, spsr=PSR, banked_sp_lr=array(6, pair), banked_spsr=array(6, PSR),
    fiq_r8_r12=array(5, u32), user_r8_r12=array(5, u32), vfp=record(s=array(32, u32), fpscr=u32, fpexc=u32),
    cp15=record(**words("tpidrurw tpidruro tpidrprw control"), icache_flush=flag, code_ranges=sequence(pair)),
    exclusive=maybe_u32, pc_written=flag, wait_flag=flag, cycles=u64)

OBJECT = variants(
    Thread=record(thread=u32),
    Event=record(name=string, reset=tag(3), signaled=flag),
    Mutex=record(name=string, owner=maybe_u32, lock_count=u32),
    Semaphore=record(name=string, count=i32, maximum=i32),
    Timer=record(name=string, reset=tag(3), signaled=flag, deadline=maybe_u64, interval=u64),
    AddressArbiter=record(name=string, waiters=sequence(pair)),
    SharedMemory=record(name=string, **words("address size physical_address"), mapped_at=maybe_u32),
    ClientSession=record(name=string, session_id=u32),
    ClientPort=record(name=string),
    Process=record(),
    ResourceLimit=record())
THREAD = record(
    index=u32, name=string, registers=array(16, u32), status=PSR, vfp=array(32, u32),
    **words("fpscr fpexc tls_register priority"), state=tag(7), **words("entry stack_top tls_address"),
    processor=i32, waiting_on=sequence(u32), wait_all=flag, deadline=maybe_u64, run_start=u64,
    restart_run_clock=flag, arbiter_address=maybe_u32,
    outcome=optional(variants(signaled=record(position=u64), timed_out=record())), resume_kind=optional(tag(4)), id=u32)
KERNEL = record(
    slots=sequence(optional(record(object=OBJECT, references=u32))), free_ids=sequence(u32),
    handle_targets=mapping(u32, u32), next_handle=u32, handle_names=mapping(u32, string), threads=sequence(THREAD),
    current=maybe_u32, tls_handed_out=u32, free_tls=sequence(u32), next_thread_id=u32, process_id=u32, program_id=u64,
    memory_region=tag(3), **words("heap_end linear_end linear_base"), shared_device_memory=flag,
    reschedule_requested=flag, idle=flag, fairness_toggle=flag, thread_objects=mapping(u32, u32),
    process_object=maybe_u32, timers=sequence(u32), pulsed=sequence(u32))

APT = record(
    lock=maybe_u32, notification_event=maybe_u32, parameter_event=maybe_u32,
    parameter=optional(record(**words("sender destination signal"), data=blob, object=maybe_u32)),
    cpu_time_limit=u32, initialized=flag, shared_font=optional(pair), library_applet=maybe_u32,
    capture_memory=optional(pair), sys_menu_arg=blob,
    keyboard=optional(record(hint=string, text=string, max_length=u64, buttons=sequence(string), valid_input=tag(5),
                             config=blob, text_memory=maybe_u32)))
GSP = record(
    shared_memory=maybe_u32, shared_memory_address=u32, interrupt_event=maybe_u32, interrupt_event_object=maybe_u32,
    relay_slot=u32, has_right=flag, gx_commands=sequence(record(command=byte, params=array(7, u32))),
    framebuffers_seen=array(2, optional(pair)), frame_deferred=flag)
HID = record(
    shared_memory=maybe_u32, shared_memory_address=u32, shared_memory_physical=u32, event_handles=sequence(u32),
    event_objects=sequence(u32), **words("previous_buttons pad_index touch_index accelerometer_users gyroscope_users"),
    accelerometer_index=u32, gyroscope_index=u32, section_ticks=array(4, array(2, u64)), previous_tilt=optional(vec4),
    input=record(buttons=u32, circle_pad=array(2, f32), c_stick=array(2, f32), touch=optional(array(2, u16)),
                 tilt=array(2, f32)))
FS = record(
    archives=mapping(u64, record(archive_id=u32, ncch_path=optional(values(u32, u32, byte)), host_folder=optional(string))),
    last_archive_handle=u64, last_file_id=u32,
    directories=mapping(u32, record(entries=sequence(record(name=string, is_directory=flag, size=u64)), position=u64)),
    last_directory_id=u32, priority=u32, read_busy_until=array(2, u64))

QUEUED_BUFFER = record(
    address=u32, length=u32, format=tag(3), stereo=flag, looping=flag, buffer_id=u16,
    adpcm_history=optional(array(2, i16)), from_queue=flag, start_position=u32, played=flag)
VOICE = record(
    enabled=flag, sync=u16, rate=f64, format=tag(3), stereo=flag, interpolation=tag(3),
    simple_filter=optional(record(b0=i32, a1=i32, last_output=array(2, i32))),
    biquad_filter=optional(record(b0=i32, b1=i32, b2=i32, a=array(2, i32), inputs=array(2, array(2, i32)),
                                  outputs=array(2, array(2, i32)))),
    gains=array(3, vec4), previous_gains=array(3, optional(vec4)), adpcm_coefficients=array(16, i16),
    adpcm_history=array(2, i16), queue=sequence(QUEUED_BUFFER), current=optional(QUEUED_BUFFER), decoded=sequence(i16),
    adpcm_cache=optional(record(encoded=blob, sample_count=u64, coefficients=array(16, i16),
                                history_before=array(2, i16), history_after=array(2, i16))),
    samples_left=u32, buffer_length=u32, position_fraction=f64, current_buffer_id=u16, previous_buffer_id=u16,
    buffer_changed=flag, play_position=u32, frame_output=sequence(array(2, i16), 160), ended_at_frame_end=flag)
DSP = record(
    component_loaded=flag, running=flag, semaphore_event=maybe_u32, interrupt_events=sequence(u32), semaphore_mask=u32,
    semaphore=u32, pipes=array(8, blob), voices=sequence(VOICE, 24),
    mixer=record(volumes=array(3, f32), aux_enabled=array(2, flag), output=tag(2), mix=sequence(i32, 1920)))

IR_USER = record(
    shared_memory=maybe_u32, events=optional(triple),
    receive_buffer=optional(record(**words("size capacity first next count"))), connected=flag,
    report_period=maybe_u64, next_report=u64)
IR_RST = record(
    shared_memory=optional(pair), update_event=maybe_u32, update_period=maybe_u64, next_update=u64, ring_index=u32,
    last_buttons=u32, ring_ticks=array(2, u64))
TRANSFER = values(u32, u16, u16)
Y2R = record(
    **words("input_format output_format rotation"), block_alignment=flag, input_line_width=u32, input_lines=u32,
    coefficients=array(8, i32), standard_coefficient=u32, alpha=u32, dithering=triple, transfer_end_interrupt=flag,
    sending_y=TRANSFER, sending_u=TRANSFER, sending_v=TRANSFER, sending_yuyv=TRANSFER, receiving=TRANSFER,
    end_event=maybe_u32)
CAMERA = record(
    cameras=array(3, record(contexts=array(2, record(width=u16, height=u16, format=byte, flip=byte, effect=byte)),
                            active_context=u64, frame_rate=byte)),
    ports=array(2, record(camera=maybe_u64, capturing=flag, receiving=optional(pair), next_capture=maybe_u64,
                          trimming=flag, trim=array(4, i16), transfer_bytes=u32, next_vsync=maybe_u64,
                          vsync_times=sequence(u64), events=optional(triple))))
MIC = record(
    shared_memory=maybe_u32, shared_memory_size=u32,
    sampling=optional(record(encoding=byte, rate=byte, offset=u32, size=u32, looped=flag, position=u32, next_sample=u64)),
    command_8_value=byte, command_10_flag=flag, command_13_flag=flag, command_15_flag=flag, command_16_value=u32,
    buffer_full_event=maybe_u32)

UDS = record(
    initialized=flag, status_event=maybe_u32, node_info=blob,
    connection=record(status=u32, reason=u32, node_id=u16, changed_nodes=u16, nodes=array(16, u16), total_nodes=byte,
                      max_nodes=byte, node_bitmask=u16),
    network=blob, host_mac=optional(mac), passphrase=blob, peers=sequence(record(node_id=u16, mac=mac, node=blob)),
    bindings=sequence(record(bind_id=u32, channel=byte, node_id=u16, event=u32, packets=sequence(values(u16, blob)))),
    beacons=sequence(record(sender=mac, channel=byte, frame=blob)), next_beacon=maybe_u64,
    pending_join=optional(record(thread=u32, event=u32, deadline=u64, spectator=flag)))
DLP = record(
    server_state=byte, max_clients=byte, manual_accept=flag,
    clients=sequence(record(node_id=u16, mac=mac, node=blob, state=tag(6), sent=u64)),
    child=optional(record(child=u64, smdh=blob, size=u64)), next_offer=maybe_u64)

OPEN_FILE = record(key=u32, name=string, source=variants(
    ImageRange=record(image=u32, offset=u64, length=u64), HostFile=record(path=string), OwnedBytes=record(bytes=blob),
    OverlayFile=record(overlay=u32, image=u32)))
LDR_RO = record(
    static_module=maybe_u32,
    modules=sequence(record(name=string, base=u32, size=u32, named_exports=mapping(string, u32),
                            indexed_exports=sequence(u32), segment_addresses=sequence(u32), auto_link=flag)),
    unresolved_imports=sequence(string),
    placements=mapping(u32, record(**words("buffer_address copy_address mapped_size fixed_size"))))

SHADER_UNIT = record(
    program=sequence(u32, 4096), operand_descriptors=sequence(u32, 128), float_uniforms=sequence(vec4, 96),
    int_uniforms=array(16, byte), bool_uniforms=u16,
    **words("entry_point program_cursor descriptor_cursor uniform_cursor uniform_words_received"),
    uniform_f32_mode=flag, uniform_words=array(4, u32))
SCREEN = record(**words("buffer0_first buffer0_second buffer1_first buffer1_second stride format active_buffer"))
ENTRY = array(2, f32)
GPU = record(
    io_registers=sequence(u32, 4096), pica_registers=sequence(u32, 768), vertex_unit=SHADER_UNIT,
    geometry_unit=SHADER_UNIT, default_attributes=sequence(vec4, 16), fixed_attribute_words=triple,
    fixed_attribute_word_index=u32, immediate_vertex=sequence(vec4, 16), immediate_attribute_index=u32,
    immediate_vertices=sequence(sequence(vec4, 16)), pending_jump=optional(pair), screens=array(2, SCREEN),
    counters=record(command_lists=u64, draws=u64, fills=u64, transfers=u64, vertices=u64),
    lighting_lut=sequence(ENTRY, 6144), proctex_lut=sequence(ENTRY, 384), proctex_color_lut=sequence(vec4, 256),
    proctex_color_difference_lut=sequence(vec4, 256), fog_lut=sequence(ENTRY, 128))

MEMORY_MAP = record(
    regions=sequence(record(**words("base size physical_address permissions"), state=tag(12))),
    pages=sequence(triple), fcram_pages=sequence(flag), application_area=pair, system_area=pair, base_area=pair)
RUN_STATE = record(
    exited=flag, faulted=flag, debug_output=string, fatal_reports=sequence(string), lcd_force_black=flag,
    frame_count=u64, clock_base_ms=u64, next_frame_end=u64, next_service_time=u64, next_slice_end=u64,
    svc_trail=sequence(u32, 64), svc_trail_count=u64, run_steps=u64, recompiled_cycles=u64,
    cheat_values=sequence(record(name=string, saved_bytes=mapping(u32, values(byte, byte)))))

MACHINE_STATE = record(
    cpu=CPU, kernel=KERNEL, srv=record(notification_semaphore=maybe_u32, pending_notifications=sequence(u32)), apt=APT,
    gsp=GSP, hid=HID, fs=FS, dsp=DSP, ir_user=IR_USER, ir_rst=IR_RST, y2r=Y2R,
    nfc=record(state=u32, events=optional(pair)), cecd=record(state=u32, events=optional(pair)),
    boss=record(command_9_value=u32, task_finish_event=maybe_u32, task_ids=sequence(lambda cursor: cursor.take(8))),
    camera=CAMERA, mic=MIC, uds=UDS, dlp=DLP, unhandled_commands=mapping(values(string, u16), u32),
    open_files=sequence(OPEN_FILE), ldr_ro=LDR_RO, gpu=GPU, memory_map=MEMORY_MAP, run_state=RUN_STATE)


def tables_checksum() -> str:
    """Of the text between the first record and here, whatever its layout."""
    text = Path(__file__).read_text(encoding="utf-8")
    tables = text[text.index("\nPSR = "):text.index("\ndef tables_checksum")]
    return f"{zlib.crc32(''.join(tables.split()).encode()):08X}"


def named_facts(state: dict) -> dict:
    """What stands behind the last of those fields, by name. Some have a value for each element of a list there."""
    coefficients = {"simple_filter": 2, "biquad_filter": 5}
    idle = [sum(count for name, count in coefficients.items() if not voice[name]) for voice in state["dsp"]["voices"]]
    fonts = [u32] * (state["apt"]["shared_font"] is not None)
    return {
        "title": u64,
        "files": array(len(state["open_files"]), u64),
        "places in line": array(1 + len(state["kernel"]["threads"]), u64),
        "service objects": values(*6 * [maybe_u32], *fonts),
        "GPU reports": sequence(record(interrupt=tag(7), due=u64, caller=maybe_u32, looks=u32, caller_ran=flag)),
        "pipes": array(len(state["dsp"]["interrupt_events"]), u32),
        "idle filters": values(*(array(count, i32) for count in idle)),
        "begun save": rest}


def read_named_facts(state: dict, cursor: Cursor) -> dict:
    facts = {name: Cursor(data) for name, data in mapping(string, blob)(cursor).items()}
    terms = named_facts(state)
    assert facts.keys() == terms.keys(), "other facts"
    found = {name: term(facts[name]) for name, term in terms.items()}
    assert all(fact.at_end() for fact in facts.values()), "bytes are left over"
    return found


def read_state_file(data: bytes) -> dict:
    """The header's fields, the machine state's, "named" and "regions". No layer may have a byte left over."""
    file = Cursor(data)
    magic, version, program_id = file.take(8), file.take(fixed("<I")(file)).decode(), fixed("<Q")(file)
    block, *regions = (file.take(fixed("<Q")(file)) for _ in range(5))
    machine = Cursor(lz4.block.decompress(block))
    try:
        state = MACHINE_STATE(machine)
        state["named"] = read_named_facts(state, machine)
        assert file.at_end() and machine.at_end(), "bytes are left over"
    except Exception as reason:
        raise AssertionError("what is saved is not what these tables say: bring them up to date") from reason
    unpack = {b"MORVEKST": lz4.block.decompress, b"MORVEKRW": bytes}[magic]
    return {"magic": magic, "version": version, "program_id": program_id, **state, "regions": [*map(unpack, regions)]}
