// Several consoles on one board, over local wireless. In a room, A hosts and B joins; the D-pad moves this
// console's marker, and a host's X offers the game by Download Play. Built as the child, it joins the host
// that it came from by itself.
#include "download_play.h"
#include "field.h"
#include "gsp.h"
#include "input.h"

static RadioStatus network;
/// By node. A marker is on the board once its place has been heard.
static Place places[MAX_NODES + 1];
static bool placed[MAX_NODES + 1];

// Gives the buttons that went down since the last call, so one that is held counts once. The wait
// for the next frame also sets the pace of the loops in play and main.
static u32 next_presses(void) {
    static u32 before;
    gsp_wait_vblank();
    const u32 held = read_input().held, pressed = held & ~before;
    before = held;
    return pressed;
}

static void lift_marker(u32 node) {
    if (!placed[node]) return;
    // Cleared first so that the loop skips this node. The others are drawn again because one of
    // them may share the cell that was just blanked.
    placed[node] = false;
    draw_marker(places[node], 0);
    for (u32 other = HOST_NODE; other <= MAX_NODES; ++other)
        if (placed[other]) draw_marker(places[other], other);
}

static void put_marker(u32 node, Place place) {
    // Places also come from other consoles, and draw_marker would write outside the board for one
    // beyond its edges.
    if (node > MAX_NODES || place.column >= COLUMNS || place.row >= ROWS) return;
    // Places are repeated each frame; an unchanged one needs no drawing and no line.
    if (placed[node] && memcmp(&places[node], &place, sizeof place) == 0) return;
    lift_marker(node);
    places[node] = place;
    placed[node] = true;
    draw_marker(place, node);
    print("node %u stands at %u %u", node, place.column, place.row);
}

static void follow_network(void) {
    if (!take_status_change(&network)) return;
    for (u32 node = HOST_NODE; node <= MAX_NODES; ++node) {
        // Nodes count from 1, but bits and array entries from 0: node 3 is bit 2 and nodes[2].
        const bool present = network.nodes[node - 1], changed = network.changed_nodes >> (node - 1) & 1;
        if (!present) lift_marker(node);
        if (changed && present) print("node %u came, %s", node, node_name(node));
        if (changed && !present) print("node %u went", node);
    }
}

// The tests stop the marker at the edges. Without them a u8 column would go from 0 to 255.
static Place moved(Place place, u32 pressed) {
    if (pressed & BUTTON_RIGHT && place.column < COLUMNS - 1) ++place.column;
    if (pressed & BUTTON_LEFT && place.column > 0) --place.column;
    if (pressed & BUTTON_DOWN && place.row < ROWS - 1) ++place.row;
    if (pressed & BUTTON_UP && place.row > 0) --place.row;
    return place;
}

static void play(const Invitation* invitation) {
    follow_network();
    show_own_node(network.node_id);
    Place own = {network.node_id, 2};
    for (; network.status != STATUS_NOT_CONNECTED; follow_network()) {
        Place heard;
        // Empties the queue before each frame: receive gives 0 when nothing is left.
        for (u32 node; (node = receive(&heard, sizeof heard));)
            if (node <= MAX_NODES && network.nodes[node - 1]) put_marker(node, heard);

        const u32 pressed = next_presses();
        own = moved(own, pressed);
        put_marker(network.node_id, own);
        // Sent even when nothing moved, so a console that came late or missed a packet still
        // learns the place.
        broadcast(&own, sizeof own);
        if (pressed & BUTTON_X && network.node_id == HOST_NODE) offer_child();
        serve_guests(invitation);
    }
    show_own_node(0);
    print("the network ended, reason %u", network.reason);
}

int main(void) {
    open_field();
    open_input();
#ifdef CHILD
    const Invitation invitation = read_invitation();
    // Stands in for a press of B: the loop's first pass comes before next_presses, so the child
    // joins at once.
    u32 pressed = BUTTON_B;
    const char* const name = "Child";
#else
    // Six bytes of 0xFF are the broadcast address, which ties the scan to no single host.
    const Invitation invitation = {{0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF}, "open door"};
    u32 pressed = 0;
    const char* const name = "Card";
#endif
    while (start_radio(name) != 0) gsp_wait_vblank();
    print("the radio is on");

    for (;; pressed = next_presses()) {
        if (pressed & BUTTON_A && host_network(&invitation) == 0) play(&invitation);
        if (pressed & BUTTON_B) {
            while (!join_network(&invitation)) continue;
            play(&invitation);
        }
    }
}
