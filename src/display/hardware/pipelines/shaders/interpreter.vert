
// Runs any vertex program from its words, until its translation is ready or when it has none. Like a
// translated shader, this text follows gpu/shader/glsl/head.glsl and uses placement.glsl, so both have the
// same interface and compute alike.
#extension GL_GOOGLE_include_directive : require

layout(std430, set = 0, binding = 5) readonly buffer Program {
    uint words[4096];
    uint descriptors[128];
};

const uint ADD = 0x00u, DP3 = 0x01u, DP4 = 0x02u, DPH = 0x03u, DST = 0x04u, EX2 = 0x05u, LG2 = 0x06u;
const uint LITP = 0x07u, MUL = 0x08u, SGE = 0x09u, SLT = 0x0Au, FLR = 0x0Bu, MAX = 0x0Cu, MIN = 0x0Du;
const uint RCP = 0x0Eu, RSQ = 0x0Fu, MOVA = 0x12u, MOV = 0x13u;
const uint DPHI = 0x18u, DSTI = 0x19u, SGEI = 0x1Au, SLTI = 0x1Bu;
const uint BREAK = 0x20u, END = 0x22u, BREAKC = 0x23u, CALL = 0x24u, CALLC = 0x25u, CALLU = 0x26u;
const uint IFU = 0x27u, IFC = 0x28u, LOOP = 0x29u, JMPC = 0x2Cu, JMPU = 0x2Du;

// These take the following codes too: CMP one more, MADI and MAD seven more each.
const uint CMP = 0x2Eu, MADI = 0x30u, MAD = 0x38u;

const uint max_steps = 65536u;
const uint nowhere = 0xFFFFFFFFu;

// A driver may keep an array of up to 256 bytes in registers, and turn each access by a varying index into a
// tree of branches, which takes it seconds to compile. `registers` and `stack` are too large for that.
const uint first_output = 0u, first_temporary = 16u, first_input = 32u;
vec4 registers[48];

// The open calls, branches and loops, the innermost last. Each takes `block_size` words.
const int max_blocks = 16;
const int block_start = 0, block_end = 1, block_return = 2, block_is_loop = 3;
const int block_repeats = 4, block_step = 5, block_size = 6;
uint stack[max_blocks * block_size];
int top; // the innermost block's first word; negative without a block

uint bits(uint word, uint low, uint count) {
    return (word >> low) & ((1u << count) - 1u);
}

bool bit(uint word, uint index) {
    return bits(word, index, 1u) != 0u;
}

// `number` counts the instruction's sources from 0. Only a uniform can be addressed relatively.
vec4 source(uint index, uint relative, uint descriptor, uint number) {
    vec4 value;
    if (index < 32u) {
        value = registers[index < 16u ? first_input + index : index];
    } else {
        value = uniform_at(int(index) - 32 + ivec4(0, address)[relative]);
    }
    uint field = descriptor >> (4u + 9u * number);
    value = vec4(value[bits(field, 7u, 2u)], value[bits(field, 5u, 2u)], value[bits(field, 3u, 2u)],
                 value[bits(field, 1u, 2u)]);
    return bit(field, 0u) ? -value : value;
}

// One source has seven bits and reaches the uniforms; the opcode says which.
uvec3 source_indices(uint word, uint opcode) {
    if (opcode >= MAD) return uvec3(bits(word, 17u, 5u), bits(word, 10u, 7u), bits(word, 5u, 5u));
    if (opcode >= MADI) return uvec3(bits(word, 17u, 5u), bits(word, 12u, 5u), bits(word, 5u, 7u));
    if (opcode >= DPHI && opcode <= SLTI) return uvec3(bits(word, 14u, 5u), bits(word, 7u, 7u), 0u);
    return uvec3(bits(word, 12u, 7u), bits(word, 7u, 5u), 0u);
}

bool compare(uint comparison, float a, float b) {
    switch (comparison) {
    case 0u: return a == b;
    case 1u: return !(a == b);
    case 2u: return a < b;
    case 3u: return a <= b;
    case 4u: return a > b;
    case 5u: return a >= b;
    default: return true;
    }
}

// False for an opcode that has no result.
bool operate(uint opcode, vec4 a, vec4 b, out vec4 result) {
    switch (opcode) {
    case ADD: result = a + b; break;
    case DP3: result = vec4(dot3(a, b)); break;
    case DP4: result = vec4(dot4(a, b)); break;
    case DPH:
    case DPHI: result = vec4(dot3(a, b) + b.w); break;
    case DST:
    case DSTI: result = vec4(1.0, multiply(a.y, b.y), a.z, b.w); break;
    case EX2: result = vec4(exp2(a.x)); break;
    case LG2: result = vec4(log2(a.x)); break;
    case LITP:
        condition = bvec2(a.x >= 0.0, a.w >= 0.0);
        result = vec4(max(a.x, 0.0), clamp(a.y, -127.9961, 127.9961), 0.0, max(a.w, 0.0));
        break;
    case MUL: result = multiply4(a, b); break;
    case SGE:
    case SGEI: result = vec4(greaterThanEqual(a, b)); break;
    case SLT:
    case SLTI: result = vec4(lessThan(a, b)); break;
    case FLR: result = floor(a); break;
    case MAX: result = mix(b, a, greaterThan(a, b)); break;
    case MIN: result = mix(b, a, lessThan(a, b)); break;
    case RCP: result = vec4(1.0 / a.x); break;
    case RSQ: result = vec4(1.0 / sqrt(a.x)); break;
    case MOV: result = a; break;
    default: return false;
    }
    return true;
}

void compute(uint word, uint opcode) {
    bool three_sources = opcode >= MADI;
    uint descriptor = descriptors[bits(word, 0u, three_sources ? 5u : 7u)];
    uint relative = bits(word, three_sources ? 22u : 19u, 2u);
    bvec4 mask = bvec4(descriptor & uvec4(8u, 4u, 2u, 1u));
    uvec3 indices = source_indices(word, opcode);
    vec4 a = source(indices.x, relative, descriptor, 0u), b = source(indices.y, relative, descriptor, 1u);

    vec4 result;
    if (three_sources) {
        result = multiply4(a, b) + source(indices.z, relative, descriptor, 2u);
    } else if (opcode >= CMP) {
        condition = bvec2(compare(bits(word, 24u, 3u), a.x, b.x), compare(bits(word, 21u, 3u), a.y, b.y));
        return;
    } else if (opcode == MOVA) {
        if (mask.x) address.x = to_int(a.x);
        if (mask.y) address.y = to_int(a.y);
        return;
    } else if (!operate(opcode, a, b, result)) {
        return;
    }
    uint destination = bits(word, three_sources ? 24u : 21u, 5u);
    registers[destination] = mix(registers[destination], result, mask);
}

bool condition_holds(uint word, uint opcode) {
    if (opcode == BREAK || opcode == CALL) return true;
    bool uniform_set = bit(bools, bits(word, 22u, 4u));
    if (opcode == CALLU || opcode == IFU) return uniform_set;
    if (opcode == JMPU) return uniform_set != bit(word, 0u);

    bool x = condition.x == bit(word, 25u), y = condition.y == bit(word, 24u);
    uint join = bits(word, 22u, 2u);
    return join == 0u ? x || y : join == 1u ? x && y : join == 2u ? x : y;
}

// Outside any loop this only empties the stack.
uint leave_loop(uint next) {
    while (top >= 0) {
        int block = top;
        top -= block_size;
        if (stack[block + block_is_loop] != 0u) return stack[block + block_return];
    }
    return next;
}

// Gives the block's start. If the stack is full, nothing is remembered of the block.
uint enter(uint start, uint end, uint resume, bool is_loop, ivec4 integer) {
    if (top == (max_blocks - 1) * block_size) return start;
    top += block_size;
    stack[top + block_start] = start;
    stack[top + block_end] = end;
    stack[top + block_return] = resume;
    stack[top + block_is_loop] = uint(is_loop);
    stack[top + block_repeats] = uint(integer.x);
    stack[top + block_step] = uint(integer.z);
    return start;
}

uint enter(uint start, uint end, uint resume) {
    return enter(start, end, resume, false, ivec4(0));
}

uint enter_loop(ivec4 integer, uint start, uint end) {
    address.z = integer.y;
    return enter(start, end, end, true, integer);
}

// Gives the next instruction's index.
uint steer(uint word, uint opcode, uint next) {
    uint target = bits(word, 10u, 12u), count = bits(word, 0u, 8u);
    bool holds = condition_holds(word, opcode);
    switch (opcode) {
    case END: return nowhere;
    case BREAK:
    case BREAKC: return holds ? leave_loop(next) : next;
    case CALL:
    case CALLC:
    case CALLU: return holds ? enter(target, target + count, next) : next;
    case IFU:
    case IFC: return enter(holds ? next : target, holds ? max(target, next) : target + count, target + count);
    case LOOP: return enter_loop(integers[bits(word, 22u, 2u)], next, target + 1u);
    case JMPC:
    case JMPU: return holds ? target : next;
    default: return next;
    }
}

uint close_finished_blocks(uint pc) {
    while (top >= 0 && pc == stack[top + block_end]) {
        address.z += int(stack[top + block_step]);
        if (stack[top + block_repeats] == 0u) {
            pc = stack[top + block_return];
            top -= block_size;
        } else {
            --stack[top + block_repeats];
            pc = stack[top + block_start];
        }
    }
    return pc;
}

void run() {
    uint pc = entry;
    for (uint steps = 0u; steps < max_steps; ++steps) {
        pc = close_finished_blocks(pc);
        if (pc >= words.length()) return;
        uint word = words[pc++], opcode = word >> 26;
        if (opcode >= BREAK && opcode < CMP) {
            pc = steer(word, opcode, pc);
        } else {
            compute(word, opcode);
        }
    }
}

float output_slot(int slot, float unmapped) {
    uint semantic = semantics[slot];
    float value = registers[first_output + semantic / 4u % 16u][semantic % 4u];
    return semantic < 64u ? value : semantic == 0xFFFFFFFFu ? unmapped : 0.0;
}

vec4 output_slots(int first, float unmapped) {
    return vec4(output_slot(first, unmapped), output_slot(first + 1, unmapped),
                output_slot(first + 2, unmapped), output_slot(first + 3, unmapped));
}

void main() {
    for (uint r = 0u; r < 16u; ++r) {
        registers[first_input + r] = input_register(r);
        registers[first_temporary + r] = vec4(0.0, 0.0, 0.0, 1.0);
        registers[first_output + r] = vec4(0.0);
    }
    address = ivec3(0);
    condition = bvec2(false);
    top = -block_size;
    run();

    vec4 position = output_slots(0, 0.0);
#include "gpu/shader/glsl/placement.glsl"
    out_color = min(abs(output_slots(4, 1.0)), 1.0);
    out_texcoords01 = output_slots(8, 0.0);
    out_texcoord2 = output_slots(12, 0.0).xy;
    out_depth = position.z / position.w * depth_map.x + depth_map.y;
    out_quaternion = output_slots(14, 0.0);
    out_view = vec4(output_slots(18, 0.0).xyz, output_slot(21, 1.0));
}
