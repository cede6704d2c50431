/* The console's layout: code, constants and data, each from the start of a page, and the zeroed data last. */
ENTRY(_start)

PHDRS {
    text PT_LOAD FLAGS(5);
    rodata PT_LOAD FLAGS(4);
    data PT_LOAD FLAGS(6);
}

SECTIONS {
    . = 0x00100000;
    .text : { KEEP(*(.text.start)) *(.text .text.* .glue_7 .glue_7t .v4_bx .vfp11_veneer) . = ALIGN(4); } :text

    /* One word each keeps a segment from being empty, which would lose it its address. */
    . = ALIGN(0x1000);
    .rodata : { *(.rodata .rodata.*) . = ALIGN(4); LONG(0) } :rodata

    . = ALIGN(0x1000);
    .data : { *(.data .data.*) . = ALIGN(4); LONG(0) } :data
    .bss : { *(.bss .bss.* COMMON) . = ALIGN(4); } :data

    /DISCARD/ : { *(.ARM.exidx* .ARM.extab* .comment .note*) }
}
