#include "core/services/shared_font/glyphs.h"

namespace core {

namespace {

constexpr char16_t first_character = ' ';
constexpr u32 enlargement = glyph_cell_size / 8;
/// The eighth row and column of the bitmaps are mostly blank.
constexpr u8 inked_size = 7 * enlargement;

/// The classic PC characters. A byte is a row, the top one first; its highest bit is the leftmost pixel.
constexpr u64 bitmaps[] = {
    0x0000000000000000, 0x3078783030003000, 0x6C6C6C0000000000, 0x6C6CFE6CFE6C6C00, // space ! " #
    0x307CC0780CF83000, 0x00C6CC183066C600, 0x386C3876DCCC7600, 0x6060C00000000000, // $ % & '
    0x1830606060301800, 0x6030181818306000, 0x00663CFF3C660000, 0x003030FC30300000, // ( ) * +
    0x0000000000303060, 0x000000FC00000000, 0x0000000000303000, 0x060C183060C08000, // , - . /
    0x7CC6CEDEF6E67C00, 0x307030303030FC00, 0x78CC0C3860CCFC00, 0x78CC0C380CCC7800, // 0 1 2 3
    0x1C3C6CCCFE0C1E00, 0xFCC0F80C0CCC7800, 0x3860C0F8CCCC7800, 0xFCCC0C1830303000, // 4 5 6 7
    0x78CCCC78CCCC7800, 0x78CCCC7C0C187000, 0x0030300000303000, 0x0030300000303060, // 8 9 : ;
    0x183060C060301800, 0x0000FC0000FC0000, 0x6030180C18306000, 0x78CC0C1830003000, // < = > ?
    0x7CC6DEDEDEC07800, 0x3078CCCCFCCCCC00, 0xFC66667C6666FC00, 0x3C66C0C0C0663C00, // @ A B C
    0xF86C6666666CF800, 0xFE6268786862FE00, 0xFE6268786860F000, 0x3C66C0C0CE663E00, // D E F G
    0xCCCCCCFCCCCCCC00, 0x7830303030307800, 0x1E0C0C0CCCCC7800, 0xE6666C786C66E600, // H I J K
    0xF06060606266FE00, 0xC6EEFEFED6C6C600, 0xC6E6F6DECEC6C600, 0x386CC6C6C66C3800, // L M N O
    0xFC66667C6060F000, 0x78CCCCCCDC781C00, 0xFC66667C6C66E600, 0x78CCE0701CCC7800, // P Q R S
    0xFCB4303030307800, 0xCCCCCCCCCCCCFC00, 0xCCCCCCCCCC783000, 0xC6C6C6D6FEEEC600, // T U V W
    0xC6446C38386CC600, 0xCCCCCC7830307800, 0xFEC68C183266FE00, 0x7860606060607800, // X Y Z [
    0xC06030180C060200, 0x7818181818187800, 0x10386CC600000000, 0x00000000000000FF, // backslash ] ^ _
    0x3030180000000000, 0x0000780C7CCC7C00, 0x6060607C66667C00, 0x000078CCC0CC7800, // ` a b c
    0x0C0C0C7CCCCC7C00, 0x000078CCFCC07800, 0x386C60F06060F000, 0x00007CCCCC7C0CF8, // d e f g
    0x60607C6666666600, 0x3000703030307800, 0x0C000C0C0C0C6C38, 0x6060666C786C6600, // h i j k
    0x7030303030307800, 0x0000CCFEFED6C600, 0x0000F8CCCCCCCC00, 0x000078CCCCCC7800, // l m n o
    0x00007C66667C6060, 0x00007CCCCC7C0C0C, 0x0000DC766660F000, 0x00007CC0780CF800, // p q r s
    0x10307C3030341800, 0x0000CCCCCCCC7C00, 0x0000CCCCCC783000, 0x0000C6D6FEFE6C00, // t u v w
    0x0000C66C386CC600, 0x0000CCCCCC7C0CF8, 0x0000FC983064FC00, 0x1C3030E030301C00, // x y z {
    0x1818180018181800, 0xE030301C3030E000, 0x76DC000000000000,                     // | } ~
};

GeneratedGlyph enlarge(char16_t code_point, u64 bitmap) {
    GeneratedGlyph glyph{.code_point = code_point, .glyph_width = glyph_cell_size, .char_width = inked_size};
    for (u32 y = 0; y < glyph_cell_size; ++y)
        for (u32 x = 0; x < glyph_cell_size; ++x)
            if ((bitmap << (y / enlargement * 8 + x / enlargement)) >> 63) glyph.pixels[y][x] = full_ink;
    return glyph;
}

} // namespace

GeneratedFont build_bitmap_font() {
    GeneratedFont font{.ascent = inked_size, .default_char_width = inked_size};
    char16_t code_point = first_character;
    for (const u64 bitmap : bitmaps) font.glyphs.push_back(enlarge(code_point++, bitmap));
    return font;
}

} // namespace core
