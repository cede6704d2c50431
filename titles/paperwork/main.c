// Does the paperwork of a large title: it asks the console's services, one after the other, for what such a
// title wants between its first instruction and its last, and waits for each answer as long as it takes.
// Then it restarts itself, and the second time it leaves for the console's settings.
#include "fs.h"

enum { APPLICATION = 0x300, ANY_LIBRARY_APPLET = 0x400, KEYBOARD = 0x401 };

static void receive(void* buffer, u32 size) {
    memset(buffer, 0xEE, size);
    set_receive_buffer(0, buffer, size);
}

static Handle new_event(void) {
    Handle event;
    must(svc_create_event(&event, RESET_ONE_SHOT), "creating an event");
    return event;
}

static void wait_for(Handle event) {
    must(svc_wait_synchronization(event, FOREVER), "waiting for a service");
}

static void wait_a_little(void) {
    svc_sleep_thread(MILLISECONDS(5));
}

/// A keyboard that was loaded ahead and is not needed after all.
static void use_applets(Handle apt) {
    REQUEST(apt, ipc_header(0x02, 2, 0), APPLICATION, 0);
    REQUEST(apt, ipc_header(0x16, 1, 0), KEYBOARD);
    REQUEST(apt, ipc_header(0x3B, 1, 0), 0);
    while (REQUEST(apt, ipc_header(0x09, 1, 0), ANY_LIBRARY_APPLET)[2]) wait_a_little();
    print("no applet is left\n");
}

/// Reads the registers as titles do that check on the GPU.
static void read_gpu_registers(void) {
    enum { FILL_RANGE = 0x400010 };
    static const u32 written[2] = {0x11111111, 0x22222222};
    u32 read[2];
    const Handle gsp = open_service("gsp::Gpu");
    REQUEST(gsp, ipc_header(0x01, 2, 2), FILL_RANGE, sizeof written, ipc_static_buffer(sizeof written, 0),
            (u32)written);
    receive(read, sizeof read);
    REQUEST(gsp, ipc_header(0x04, 2, 0), FILL_RANGE, sizeof read);
    print("registers: %08X %08X\n", read[0], read[1]);
}

static void suspend_background_networking(void) {
    enum { ALL_DAEMONS = 0xF, SUSPENDED = 3 };
    const Handle ndm = open_service("ndm:u");
    must(REQUEST(ndm, ipc_header(0x06, 1, 0), ALL_DAEMONS)[1], "suspending the daemons");
    for (u32 daemon = 0; daemon < 4; ++daemon)
        while (REQUEST(ndm, ipc_header(0x0D, 1, 0), daemon)[2] != SUSPENDED) wait_a_little();
    print("background networking is suspended\n");
}

static void look_for_encounters(void) {
    enum { IDLE = 1, READ = 2, BOX_INFORMATION = 1 };
    const Handle cecd = open_service("cecd:u");
    while (REQUEST(cecd, ipc_header(0x0E, 0, 0))[2] != IDLE) wait_a_little();
    print("message box: %08X\n",
          REQUEST(cecd, ipc_header(0x01, 3, 2), 0x54100, BOX_INFORMATION, READ, IPC_PROCESS_ID, 0)[1]);
}

static void greet_friends(void) {
    const Handle frd = open_service("frd:u"), over = new_event();
    print("login: %08X\n", REQUEST(frd, ipc_header(0x03, 0, 2), IPC_COPIED_HANDLE, over)[1]);
    wait_for(over);
    must(REQUEST(frd, ipc_header(0x1E, 3, 2), 0, 0, 0, ipc_static_buffer(0, 1), 0)[1],
         "setting the game mode");
    static u32 presence[0x12C / 4];
    receive(presence, sizeof presence);
    must(REQUEST(frd, ipc_header(0x08, 0, 0))[1], "asking for my presence");
    print("my presence: %08X\n", presence[0]);
}

/// Takes the steps of every menu for playing online, which also closes the connection after a failure.
static void go_online(void) {
    static u32 settings[0x200 / 4];
    const Handle ac = open_service("ac:u"), over = new_event();
    receive(settings, sizeof settings);
    must(REQUEST(ac, ipc_header(0x01, 0, 0))[1], "making settings");
    print("connecting with %08X: %08X\n", settings[0],
          REQUEST(ac, ipc_header(0x04, 0, 6), IPC_PROCESS_ID, 0, IPC_COPIED_HANDLE, over,
                  ipc_static_buffer(sizeof settings, 1), (u32)settings)[1]);
    wait_for(over);
    print("connected: %08X\n", REQUEST(ac, ipc_header(0x05, 0, 2), IPC_PROCESS_ID, 0)[1]);
    must(REQUEST(ac, ipc_header(0x08, 0, 4), IPC_PROCESS_ID, 0, IPC_COPIED_HANDLE, over)[1], "closing");
    wait_for(over);
    print("closed\n");
}

static void receive_news(void) {
    static const char task[8] = "news";
    const Handle boss = open_service("boss:U");
    const Handle over = REQUEST(boss, ipc_header(0x1F, 0, 0))[3];
    REQUEST(boss, ipc_header(0x1D, 1, 2), sizeof task, ipc_mapped_buffer(sizeof task, PERMIT_READ),
            (u32)task);
    wait_for(over);
    print("news: outcome %u\n", REQUEST(boss, ipc_header(0x21, 1, 2), sizeof task,
                                        ipc_mapped_buffer(sizeof task, PERMIT_READ), (u32)task)[2]);
}

/// Goes through the hosts until there is no next one.
static void look_for_hosts(void) {
    const Handle dlp = open_service("dlp:CLNT");
    u32 hosts = 0;
    while (REQUEST(dlp, ipc_header(0x06, 1, 0), 0)[1] == 0) ++hosts;
    print("%u hosts\n", hosts);
}

static void describe_console(void) {
    const Handle cfg = open_service("cfg:u"), ps = open_service("ps:ps");
    const u32 letters = REQUEST(cfg, ipc_header(0x09, 1, 0), 110)[2];
    print("country 110 is %c%c\n", letters & 0xFF, letters >> 8);
    u32 number = 0;
    REQUEST(ps, ipc_header(0x0D, 1, 2), sizeof number, ipc_mapped_buffer(sizeof number, PERMIT_WRITE),
            (u32)&number);
    print("a random number: %s\n", number ? "yes" : "no");
}

/// An archive that lies in a file, and the room for replays.
static void use_files(void) {
    static const char archive[] = "first, second";
    char second[sizeof archive - 7];
    Archive card;
    Handle file;
    must(fs_open_archive(&card, ARCHIVE_SD_CARD), "opening the SD card");
    must(fs_open_file(&file, card, "/archive", OPEN_READ | OPEN_WRITE | OPEN_CREATE), "creating an archive");
    must(fs_write(file, 0, archive, sizeof archive), "writing it");
    const Handle part = REQUEST(file, ipc_header(0x801, 4, 0), 7, 0, sizeof second, 0)[3];
    fs_read(part, 0, second, sizeof second);
    print("in the archive: %s\n", second);

    const Handle fs = open_service("fs:USER");
    print("room for replays: %s\n",
          REQUEST(fs, ipc_header(0x854, 4, 0), MEDIUM_SD_CARD, 0, 0, 0)[4] ? "yes" : "no");
    print("medium %u\n", REQUEST(fs, ipc_header(0x868, 0, 0))[2]);
}

/// Whether an earlier start has left its mark on the SD card.
static bool has_started_before(void) {
    Archive card;
    Handle mark;
    must(fs_open_archive(&card, ARCHIVE_SD_CARD), "opening the SD card");
    if (fs_open_file(&mark, card, "/paperwork", OPEN_READ) == 0) return true;
    must(fs_create_file(card, "/paperwork", 1), "leaving a mark");
    return false;
}

/// Nothing follows: the console ends the title.
static _Noreturn void hand_over(Handle apt, u32 how, u64 program_id) {
    static u8 argument[0x300], signature[0x20], granted;
    enum { LOCK_TRANSITION = 6 };
    do {
        receive(&granted, 1);
        REQUEST(apt, ipc_header(0x4B, 3, 2), LOCK_TRANSITION, 0, 1, ipc_static_buffer(0, 1), 0);
    } while (granted != 1);
    must(REQUEST(apt, ipc_header(0x31, 4, 0), how, (u32)program_id, program_id >> 32, MEDIUM_NAND)[1],
         "preparing to hand over");
    REQUEST(apt, ipc_header(0x32, 2, 4), sizeof argument, sizeof signature,
            ipc_static_buffer(sizeof argument, 0), (u32)argument, ipc_static_buffer(sizeof signature, 2),
            (u32)signature);
    for (;;) wait_a_little();
}

int main(void) {
    enum { TO_PROGRAM = 0, TO_ITSELF = 2 };
    const u64 settings = 0x0004001000022000;
    const Handle apt = open_service("APT:U");
    use_applets(apt);
    if (has_started_before()) {
        print("again: on to the settings\n");
        hand_over(apt, TO_PROGRAM, settings);
    }
    read_gpu_registers();
    suspend_background_networking();
    look_for_encounters();
    greet_friends();
    go_online();
    receive_news();
    look_for_hosts();
    describe_console();
    use_files();
    print("restarting\n");
    hand_over(apt, TO_ITSELF, 0);
}
