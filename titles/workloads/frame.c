// A game's frame: many small functions, calls through each actor's table of methods, floats and remainders.
#include "workloads.h"

typedef struct Actor Actor;

typedef struct {
    void (*think)(Actor* self, const Actor* other);
    u32 (*sprite)(const Actor* self);
} Methods;

struct Actor {
    const Methods* methods;
    float x, y, speed_x, speed_y;
    u32 age, pictures;
};

static Actor actors[32];

static NOINLINE float clamp(float value, float limit) {
    return value > limit ? limit : value < -limit ? -limit : value;
}

static NOINLINE float distance_squared(const Actor* a, const Actor* b) {
    return (a->x - b->x) * (a->x - b->x) + (a->y - b->y) * (a->y - b->y);
}

static NOINLINE void move(Actor* self) {
    self->x = clamp(self->x + self->speed_x, 200);
    self->y = clamp(self->y + self->speed_y, 120);
    ++self->age;
}

static void chase(Actor* self, const Actor* other) {
    self->speed_x = clamp((other->x - self->x) * 0.125f, 3);
    self->speed_y = clamp((other->y - self->y) * 0.125f, 3);
}

static void bounce(Actor* self, const Actor* other) {
    self->speed_y -= 0.25f;
    if (distance_squared(self, other) < 5000) self->speed_x = -self->speed_x;
}

static u32 animated(const Actor* self) {
    return self->age % self->pictures;
}

static u32 facing(const Actor* self) {
    return self->speed_x < 0;
}

static const Methods kinds[] = {{chase, animated}, {bounce, facing}, {chase, facing}, {bounce, animated}};

u32 OWN(frame)(u32 seed) {
    for (u32 i = 0; i < COUNT_OF(actors); ++i) {
        const u32 chance = next_random(&seed);
        actors[i] = (Actor){&kinds[chance >> 30],
                            (i32)(chance >> 20 & 255) - 128,
                            (i32)(chance >> 12 & 127) - 64,
                            1.5f,
                            0.5f,
                            chance >> 22,
                            3 + i % 8};
    }
    u32 sum = 0;
    for (u32 step = 1; step <= 4; ++step) {
        for (u32 i = 0; i < COUNT_OF(actors); ++i) {
            Actor* actor = &actors[i];
            actor->methods->think(actor, &actors[(i + step) % COUNT_OF(actors)]);
            move(actor);
            sum = mix(sum, actor->methods->sprite(actor) + (u32)(i32)(actor->x + actor->y));
        }
    }
    return sum;
}
