@ A switch in Thumb code as armcc writes it: a call of a helper that reads the table behind the call.
    .syntax unified
    .section .text.switch, "ax"

    .arm
    .type switch8, %function
switch8:
    ldrb r12, [lr, #-1]
    cmp r3, r12
    ldrbcc r3, [lr, r3]
    ldrbcs r3, [lr, r12]
    add r3, lr, r3, lsl #1
    bx r3

@ u32 thumb_case(u32 kind, u32 value)
    .thumb
    .global thumb_case
    .type thumb_case, %function
thumb_case:
    push {r4, lr}
    movs r3, r0
    blx switch8
.Ltable:
    .byte 3, (.Ldouble - .Ltable) / 2, (.Linvert - .Ltable) / 2, (.Lsquare - .Ltable) / 2, (.Ldefault - .Ltable) / 2
    .balign 2
.Ldouble:
    adds r0, r1, r1
    pop {r4, pc}
.Linvert:
    mvns r0, r1
    pop {r4, pc}
.Lsquare:
    muls r1, r1, r1
.Ldefault:
    adds r0, r1, #1
    pop {r4, pc}
