/*
 * Works out by iteration which locals the lines of a generated function must write back to the
 * context. `Analysis::run` first repeats a forward pass, which carries the changed locals down the
 * lines and along each goto to its label, and then a backward pass, which carries the needed
 * locals up. Both share one `LineFlow` per line, whose `dirty_in` and `live_in` only grow, so the
 * loops end. The forward pass has to finish first, because it also settles `falls`, which the
 * backward pass reads.
 */
#include "recompiler/codegen/liveness.h"

#include <map>
#include <utility>

namespace recompiler {
namespace {

using Kind = UseEvent::Kind;

constexpr u32 pc_slot = 15;

struct LineFlow {
    bool falls = true;    // its end can be reached
    SlotSet dirty_in = 0; // the locals that differ from the context on some jump to this line
    SlotSet live_in = 0;
    // The union over all sync events of the line, since one definition of `SYNC_OUT` serves the
    // whole line.
    std::optional<SlotSet> sync;
    std::optional<SlotSet> block_dirty;
    SlotSet block_live = 0;
};

/// Adds to a set, and says whether it grew.
bool grow(SlotSet& set, SlotSet more) {
    const bool grows = (more & ~set) != 0;
    set |= more;
    return grows;
}

class Analysis {
public:
    Analysis(std::span<const ScannedLine> lines, SlotSet used)
        : lines(lines), used(used), flows(lines.size()) {
        // The pointers in `labels` stay valid because `flows` already has its full size here and
        // never changes it.
        for (size_t i = 0; i < lines.size(); ++i) {
            if (lines[i].label) labels[*lines[i].label] = &flows[i];
        }
    }

    std::vector<LineStores> run() {
        while (spread_dirty_forward()) {
        }
        while (spread_live_backward()) {
        }

        std::vector<LineStores> stores(lines.size());
        for (size_t i = 0; i < stores.size(); ++i) {
            const LineFlow& flow = flows[i];
            stores[i].at_sync = flow.sync;
            if (flow.block_dirty)
                stores[i].at_budget_exit = *flow.block_dirty & flow.block_live & ~slot_bit(pc_slot);
        }
        return stores;
    }

private:
    LineFlow* find_label(std::string_view label) const {
        const auto found = labels.find(label);
        return found != labels.end() ? found->second : nullptr;
    }

    /// Both passes say whether they learned anything, and so must run again.
    bool spread_dirty_forward() {
        bool grew = false;
        SlotSet dirty = 0;
        for (size_t i = 0; i < lines.size(); ++i) {
            LineFlow& flow = flows[i];
            dirty |= flow.dirty_in;
            // Rebuilt in each pass, so the last one, which learns nothing new, leaves the final
            // set.
            flow.sync.reset();
            for (const UseEvent& event : lines[i].events) {
                grew |= follow(event, flow, dirty);
                if (ends_line(event)) {
                    flow.falls = false;
                    // The next line is not reached from here, so it starts with just what jumps
                    // bring to it.
                    dirty = 0;
                    break;
                }
            }
        }
        return grew;
    }

    static bool ends_line(const UseEvent& event) {
        return !event.conditional &&
               (event.kind == Kind::Leave || event.kind == Kind::Dispatch || event.kind == Kind::Goto);
    }

    bool follow(const UseEvent& event, LineFlow& flow, SlotSet& dirty) const {
        switch (event.kind) {
        case Kind::Write: dirty |= slot_bit(event.slot); break;
        case Kind::Sync:
        case Kind::Leave:
        case Kind::Dispatch:
            flow.sync = flow.sync.value_or(0) | dirty;
            // A conditional sync leaves the set alone, since the path that skips it still has the
            // changed locals.
            if (!event.conditional) dirty = 0; // every local has been loaded again
            break;
        case Kind::Goto:
            // A jump back makes `dirty_in` grow on a line that this pass has already left, which
            // is why another pass must follow.
            if (LineFlow* target = find_label(event.label)) return grow(target->dirty_in, dirty);
            break;
        case Kind::Block: flow.block_dirty = dirty; break;
        default: break;
        }
        return false;
    }

    bool spread_live_backward() {
        bool grew = false;
        for (size_t i = lines.size(); i-- > 0;) {
            const SlotSet after = flows[i].falls && i + 1 < lines.size() ? flows[i + 1].live_in : 0;
            grew |= grow(flows[i].live_in, live_before(lines[i].events, flows[i], after));
        }
        return grew;
    }

    /// Within a statement the reads come before the writes, whatever their order in the text.
    SlotSet live_before(std::span<const UseEvent> events, LineFlow& flow, SlotSet live) const {
        // Kept apart so that a write does not cancel a read of its own statement. `r0 = r0 + 1;`
        // is recorded as write, read, end: going backwards, the write takes r0 out of `live`, but
        // `reads` brings it back.
        SlotSet reads = 0;
        for (auto event = events.rbegin(); event != events.rend(); ++event) {
            if (event->kind == Kind::Read)
                reads |= slot_bit(event->slot);
            else if (event->kind != Kind::Write)
                live = live_across(*event, flow, live | std::exchange(reads, 0));
            else if (event->whole && !event->conditional)
                live &= ~slot_bit(event->slot);
        }
        return live | reads;
    }

    // Whoever looks at the context may want any local, so before a sync all of `used` is needed. A
    // goto needs what its target needs, or all of `used` if the label is unknown.
    SlotSet live_across(const UseEvent& event, LineFlow& flow, SlotSet live) const {
        switch (event.kind) {
        case Kind::Sync:
        case Kind::Leave:
        case Kind::Dispatch: return used;
        case Kind::Goto: {
            const LineFlow* target = find_label(event.label);
            return (target ? target->live_in : used) | (event.conditional ? live : 0);
        }
        case Kind::Block: return flow.block_live = live;
        default: return live;
        }
    }

    const std::span<const ScannedLine> lines;
    const SlotSet used;
    std::vector<LineFlow> flows;
    std::map<std::string_view, LineFlow*> labels;
};

} // namespace

std::vector<LineStores> find_stores(std::span<const ScannedLine> lines, SlotSet used) {
    return Analysis(lines, used).run();
}

} // namespace recompiler
