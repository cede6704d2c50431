@ Four divisions that open and end as those of the console's C library do, around plain loops of our own.
@ They lie 0x400 bytes apart, in the order uidivmod, idivmod, uldivmod, ldivmod.
    .syntax unified
    .arm
    .section .text.divide, "ax"

    .macro routine name, offset
    .org \offset
    .global \name
    .type \name, %function
\name:
    .endm

    routine uidivmod, 0
    movs r2, #0
    .irp shift, 2, 5, 8, 12, 16
    rsbs r3, r1, r0, lsr #\shift
    bcc .Lunsigned
    .endr
    b .Lunsigned

    routine idivmod, 0x400
    orrs r3, r0, r1
    bmi .Lsigned
    rsbs r3, r1, r0, lsr #1
    bcc .Ltiny
    movs r2, #0
    rsbs r3, r1, r0, lsr #4
    bcc .Lsmall
    rsbs r3, r1, r0, lsr #8
.Lunsigned:
    mov r12, #0
@ Bit 31 of r12 negates the quotient, bit 0 the remainder.
.Lmagnitudes:
    movs r2, r1
    beq .Lby_zero
    mov r1, #0
    mov r3, #32
1:  adds r0, r0, r0
    adc r1, r1, r1
    cmp r1, r2
    subcs r1, r1, r2
    orrcs r0, r0, #1
    subs r3, r3, #1
    bne 1b
    tst r12, #0x80000000
    rsbne r0, r0, #0
    tst r12, #1
    rsbne r1, r1, #0
    bx lr

    .org 0x400 + 0xF0
.Lsmall:
    b .Lunsigned
    .org 0x400 + 0x124
.Ltiny:
    b .Lunsigned
    .org 0x400 + 0x140
.Lsigned:
    eor r12, r0, r1
    and r12, r12, #0x80000000
    orr r12, r12, r0, lsr #31
    cmp r0, #0
    rsblt r0, r0, #0
    cmp r1, #0
    rsblt r1, r1, #0
    b .Lmagnitudes

    .org 0x400 + 540
.Lby_zero:
    push {r0, lr}
    movs r0, #0
    bl .Lignore
    pop {r1, pc}
.Lignore:
    bx lr

    routine uldivmod, 0x800
    push {r4, r5, r6, lr}
    mov r4, r3
    mov r5, r2
    mov r3, r1
    mov r2, r0
    cmp r4, #0
    movne r12, r4
    moveq r12, r5
    mov r2, #0
    mov r3, #0
    mov r6, #64
1:  adds r0, r0, r0
    adcs r1, r1, r1
    adcs r2, r2, r2
    adc r3, r3, r3
    subs r12, r2, r5
    sbcs lr, r3, r4
    movcs r2, r12
    movcs r3, lr
    orrcs r0, r0, #1
    subs r6, r6, #1
    bne 1b
    pop {r4, r5, r6, pc}

    .org 0x800 + 576
    add r0, r0, #1
    subs r2, r2, r5
    sbc r3, r3, r4
    pop {r4, r5, r6, pc}
    push {r2, r3}
    mov r1, #0
    mov r0, #0
    bl .Lignore
    bx lr

    routine ldivmod, 0xC00
    push {r4, lr}
    asrs r4, r1, #1
    eor r4, r4, r3, lsr #1
    bpl 1f
    rsbs r0, r0, #0
    rsc r1, r1, #0
1:  tst r3, r3
    bpl 2f
    rsbs r2, r2, #0
    rsc r3, r3, #0
2:  bl uldivmod
    tst r4, #0x40000000
    beq 3f
    rsbs r0, r0, #0
    rsc r1, r1, #0
3:  tst r4, #0x80000000
    beq 4f
    rsbs r2, r2, #0
    rsc r3, r3, #0
4:  pop {r4, pc}
