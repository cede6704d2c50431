/*
 * Formats text into a fixed buffer and hands it over in a single write_text call. print copies
 * plain letters and, at each "%", lets read_conversion parse padding, width and size before
 * put_argument fetches the argument and writes it. All output passes through put, which drops what
 * no longer fits, so a long message is cut short.
 */
#include <stdarg.h>

#include "runtime.h"

typedef struct {
    char text[255];
    size_t size;
} Line;

typedef struct {
    char padding, letter;
    int width;
    bool wide;
} Conversion;

static void put(Line* line, char letter) {
    if (line->size < sizeof line->text) line->text[line->size++] = letter;
}

static void put_number(Line* line, Conversion how, u64 magnitude, bool negative) {
    const char* digits = how.letter == 'X' ? "0123456789ABCDEF" : "0123456789abcdef";
    const u32 radix = how.letter == 'x' || how.letter == 'X' ? 16 : 10;
    // The largest u64, 18446744073709551615, has 20 digits.
    char reversed[20];
    int count = 0;
    do {
        reversed[count++] = digits[magnitude % radix];
        magnitude /= radix;
    } while (magnitude);

    // The sign stands before zeros but after spaces: -42 with width 5 gives "-0042" or "  -42".
    if (negative && how.padding == '0') put(line, '-');
    for (int used = count + negative; used < how.width; ++used) put(line, how.padding);
    if (negative && how.padding != '0') put(line, '-');
    while (count) put(line, reversed[--count]);
}

/// Reads what follows a "%" and gives the place after it.
static const char* read_conversion(const char* format, Conversion* how) {
    *how = (Conversion){.padding = *format == '0' ? '0' : ' '};
    while (*format >= '0' && *format <= '9') how->width = how->width * 10 + (*format++ - '0');
    how->wide = format[0] == 'l' && format[1] == 'l';
    while (*format == 'l') ++format;
    how->letter = *format;
    // At the end of the string this stays on the terminator, so that the loop in print stops
    // there.
    return *format ? format + 1 : format;
}

// Takes a pointer to the list, so that the caller's list moves on with each argument fetched.
static void put_argument(Line* line, Conversion how, va_list* arguments) {
    switch (how.letter) {
    case 's':
        for (const char* text = va_arg(*arguments, const char*); *text; ++text) put(line, *text);
        break;
    case 'c': put(line, (char)va_arg(*arguments, int)); break;
    case 'd': {
        const i64 value = how.wide ? va_arg(*arguments, i64) : va_arg(*arguments, i32);
        // Negating as unsigned also works for the smallest i64, whose magnitude no i64 can hold.
        put_number(line, how, value < 0 ? -(u64)value : (u64)value, value < 0);
        break;
    }
    case 'u':
    case 'x':
    case 'X':
        put_number(line, how, how.wide ? va_arg(*arguments, u64) : va_arg(*arguments, u32), false);
        break;
    // Serves "%%", but also any unknown letter, which is swallowed without taking an argument.
    default: put(line, '%');
    }
}

void print(const char* format, ...) {
    Line line;
    line.size = 0;
    va_list arguments;
    va_start(arguments, format);
    while (*format) {
        const char letter = *format++;
        if (letter == '%') {
            Conversion how;
            format = read_conversion(format, &how);
            put_argument(&line, how, &arguments);
        } else {
            put(&line, letter);
        }
    }
    va_end(arguments);
    write_text(line.text, line.size);
}
