@ Where a title begins. The system has set up the stack and zeroed what needs it.
    .section .text.start, "ax"
    .arm
    .global _start
    .type _start, %function
_start:
    bl main
    b exit
