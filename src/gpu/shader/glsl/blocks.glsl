uint block_end[16];
uint block_return[16];
uint block_repeat[16];
int block_increment[16];
uint block_start[16];
bool block_loop[16];
int blocks;

uint enter(uint start, uint count, uint return_address) {
    if (blocks < 16) {
        block_end[blocks] = start + count;
        block_return[blocks] = return_address;
        block_repeat[blocks] = 0u;
        block_increment[blocks] = 0;
        block_start[blocks] = start;
        block_loop[blocks] = false;
        blocks++;
    }
    return start;
}
