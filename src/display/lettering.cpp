#include "display/lettering.h"

#include "base/utf8.h"

#include <algorithm>
#include <mutex>

#include <ft2build.h>
#include FT_FREETYPE_H

// The program carries the typeface with it.
asm(".section .rodata\n"
    "typeface_begin:\n"
    ".incbin \"" TYPEFACE "\"\n"
    "typeface_end:\n"
    ".previous\n");
extern const FT_Byte typeface_begin[], typeface_end[];

namespace {

constexpr int MARGIN = 2;

class typeface {
  public:
    typeface() {
        FT_Init_FreeType(&library);
        FT_New_Memory_Face(library, typeface_begin, typeface_end - typeface_begin, 0, &face);
    }

    letter_image draw(const std::u32string& text, int size) {
        std::lock_guard guard(lock);
        FT_Set_Pixel_Sizes(face, 0, FT_UInt(size));
        const FT_Size_Metrics& metrics = face->size->metrics;
        const int top = int(metrics.ascender >> 6) + MARGIN;
        letter_image image{2 * MARGIN, top - int(metrics.descender >> 6) + MARGIN, {}};
        for (const char32_t letter : text) {
            if (FT_Load_Char(face, letter, FT_LOAD_DEFAULT) == 0) {
                image.width += int(face->glyph->advance.x >> 6);
            }
        }
        image.ink.resize(size_t(image.width) * size_t(image.height));
        int pen = MARGIN;
        for (const char32_t letter : text) {
            if (FT_Load_Char(face, letter, FT_LOAD_RENDER) == 0) {
                put(image, *face->glyph, pen + face->glyph->bitmap_left, top - face->glyph->bitmap_top);
                pen += int(face->glyph->advance.x >> 6);
            }
        }
        return image;
    }

    std::vector<uint32_t> cell(char32_t letter, int width, int height) {
        constexpr double USUAL_WIDTH = 0.62, HEIGHT = 1.17; // of a letter, in units of the typeface's size
        std::lock_guard guard(lock);
        const FT_UInt glyph = FT_Get_Char_Index(face, letter);
        if (glyph == 0 || FT_Load_Glyph(face, glyph, FT_LOAD_NO_SCALE) != 0) {
            return {};
        }
        const double advance = double(face->glyph->advance.x) / face->units_per_EM;
        const auto size = [](double pixels) { return FT_UInt(std::max(1.0, pixels)); };
        FT_Set_Pixel_Sizes(face, size(width / std::max(USUAL_WIDTH, advance)), size(height / HEIGHT));
        const int base = height + int(face->size->metrics.descender >> 6);
        std::vector<uint32_t> rows(static_cast<size_t>(height));
        if (FT_Load_Glyph(face, glyph, FT_LOAD_RENDER | FT_LOAD_TARGET_MONO) != 0) {
            return rows;
        }
        const FT_Bitmap& bitmap = face->glyph->bitmap;
        for (int y = 0; y < int(bitmap.rows); ++y) {
            for (int x = 0; x < int(bitmap.width); ++x) {
                const int line = base - face->glyph->bitmap_top + y, at = face->glyph->bitmap_left + x;
                if (line >= 0 && line < height && at >= 0 && at < width &&
                    bitmap.buffer[y * bitmap.pitch + x / 8] >> (7 - x % 8) & 1) {
                    rows[size_t(line)] |= 1u << at;
                }
            }
        }
        return rows;
    }

  private:
    static void put(letter_image& image, const FT_GlyphSlotRec_& glyph, int left, int top) {
        const FT_Bitmap& bitmap = glyph.bitmap;
        for (int y = std::max(0, -top); y < int(bitmap.rows) && top + y < image.height; ++y) {
            for (int x = std::max(0, -left); x < int(bitmap.width) && left + x < image.width; ++x) {
                uint8_t& ink = image.ink[size_t(top + y) * size_t(image.width) + size_t(left + x)];
                ink = std::max(ink, bitmap.buffer[y * bitmap.pitch + x]);
            }
        }
    }

    std::mutex lock;
    FT_Library library = nullptr;
    FT_Face face = nullptr;
};

std::u32string letters_of(std::string_view text) {
    if (is_utf8(text)) {
        return utf8_to_codepoints(text);
    }
    std::u32string bytes;
    for (const char byte : text) {
        bytes += char32_t(uint8_t(byte));
    }
    return bytes;
}

typeface& letters() {
    static typeface& used = *new typeface;
    return used;
}

} // namespace

letter_image draw_letters(std::string_view text, int size) {
    return letters().draw(letters_of(text), size);
}

std::vector<uint32_t> draw_cell(char32_t letter, int width, int height) {
    return letters().cell(letter, width, height);
}
