#include "display/monitorkeys.h"

#include "disks/keyboards.h"
#include "display/voutput.h"

#include <string_view>

namespace {

// Keys that lie side by side, in both cases
struct key_row {
    int first;
    std::string_view plain;
    std::string_view shifted;
};
constexpr key_row rows[] = {{2, "1234567890-=", "!@#$%^&*()_+"},
                            {16, "qwertyuiop[]", "QWERTYUIOP{}"},
                            {30, "asdfghjkl;'`", "ASDFGHJKL:\"~"},
                            {43, "\\zxcvbnm,./", "|ZXCVBNM<>?"},
                            {57, " ", " "}};

// Symbols that follow each other, whose keys do so too
struct symbol_run {
    uint32_t first;
    uint32_t last;
    int key;
};
constexpr symbol_run runs[] = {
    {0xFFBE, 0xFFC7, 59},                                                // F1 to F10
    {0xFFC8, 0xFFC9, 87},                                                // F11, F12
    {0xFF08, 0xFF09, 14},                                                // backspace, tab
    {0xFE20, 0xFE20, 15},                                                // tab, shifted
    {0xFF0D, 0xFF0D, 28},  {0xFF1B, 0xFF1B, 1},   {0xFFFF, 0xFFFF, 111}, // return, escape, delete
    {0xFF13, 0xFF13, 119}, {0xFF14, 0xFF14, 70},  {0xFF15, 0xFF15, 99},  // pause, scroll lock, print
    {0xFF50, 0xFF50, 102}, {0xFF51, 0xFF51, 105}, {0xFF52, 0xFF52, 103}, // home, left, up
    {0xFF53, 0xFF53, 106}, {0xFF54, 0xFF54, 108}, {0xFF55, 0xFF55, 104}, // right, down, page up
    {0xFF56, 0xFF56, 109}, {0xFF57, 0xFF57, 107}, {0xFF63, 0xFF63, 110}, // page down, end, insert
    {0xFF67, 0xFF67, 127}, {0xFF7F, 0xFF7F, 69},  {0xFF8D, 0xFF8D, 96},  // menu, num lock, enter
    {0xFFAA, 0xFFAA, 55},  {0xFFAB, 0xFFAB, 78},  {0xFFAD, 0xFFAD, 74},  // * + -
    {0xFFAE, 0xFFAE, 83},  {0xFFAF, 0xFFAF, 98},  {0xFFB0, 0xFFB0, 82},  // . / 0
    {0xFFB1, 0xFFB3, 79},  {0xFFB4, 0xFFB6, 75},  {0xFFB7, 0xFFB9, 71},  // 1 to 9 beside
    {0xFF95, 0xFF95, 71},  {0xFF96, 0xFF96, 75},  {0xFF97, 0xFF97, 72},  // the same, num lock off
    {0xFF98, 0xFF98, 77},  {0xFF99, 0xFF99, 80},  {0xFF9A, 0xFF9A, 73},  //
    {0xFF9B, 0xFF9B, 81},  {0xFF9C, 0xFF9C, 79},  {0xFF9D, 0xFF9D, 76},  //
    {0xFF9E, 0xFF9F, 82},                                                //
    {0xFFE1, 0xFFE1, 42},  {0xFFE2, 0xFFE2, 54},  {0xFFE3, 0xFFE3, 29},  // shift, control
    {0xFFE4, 0xFFE4, 97},  {0xFFE5, 0xFFE5, 58},  {0xFFE9, 0xFFE9, 56},  // caps lock, alt
    {0xFFEA, 0xFFEA, 100}, {0xFE03, 0xFE03, 100}, {0xFFE7, 0xFFE8, 125}, {0xFFEB, 0xFFEC, 125}, // meta
};

} // namespace

int key_of_symbol(uint32_t symbol) {
    for (const key_row& row : rows) {
        for (const std::string_view symbols : {row.plain, row.shifted}) {
            const size_t place = symbol < 0x80 ? symbols.find(char(symbol)) : symbols.npos;
            if (place != symbols.npos) {
                return row.first + int(place);
            }
        }
    }
    for (const symbol_run& run : runs) {
        if (symbol >= run.first && symbol <= run.last) {
            return run.key + int(symbol - run.first);
        }
    }
    return 0;
}

void monitor_keys_start() {
    keyboard_join(0, "Monitor");
    monitor_key_pressed.listen([](uint32_t symbol, bool down) {
        if (const int key = key_of_symbol(symbol)) {
            keyboard_key(0, key, down);
        }
    });
}
