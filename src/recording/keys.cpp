#include "recording/keys.h"

#include "commands/console.h"
#include "hub/sysvar.h"
#include "os/log.h"
#include "recording/ciphers.h"

#include <algorithm>

namespace {

using key_text = sv_text<CIPHER_KEY_SIZE + 1>;

std::atomic<int32_t> rec_cipher = 0;
std::atomic<int32_t> enc_cipher = 0;
key_text rec_key;
key_text enc_key;

void list_ciphers(tn_session&) {
    console_printf("Available ciphers \r\n");
    for (const cipher_row& row : cipher_table()) {
        console_printf("\tCipher  %-20s, code %d\r\n", row.name, row.code);
    }
}

std::string type_unseen() {
    std::string typed;
    int character = tn_cmd_getc();
    for (; character > 0 && character != '\r' && character != '\n'; character = tn_cmd_getc()) {
        typed += char(character);
    }
    return character > 0 ? typed.substr(0, CIPHER_KEY_SIZE) : "";
}

void key_command(tn_session& session, const char* variable, const key_text& key) {
    const int bits = std::atoi(tn_cmd_arguments(session));
    if (bits <= 0) {
        const size_t length = key.get().size();
        console_printf(length > 0 ? "A key of %d bits is set\r\n" : "No key is set\r\n", int(length * 8));
        return;
    }
    char question[64];
    std::snprintf(question, sizeof question, "Do you wish to set a %d bit key?",
                  std::min(bits, int(CIPHER_KEY_SIZE * 8)));
    if (console_ask(question)) {
        console_printf("Key: ");
        const std::string typed = type_unseen();
        console_printf(typed.empty() || set_sysvar(variable, typed.c_str()) != 0 ? "\r\nNot set\r\n"
                                                                                 : "\r\nSet\r\n");
    }
}

} // namespace

void recording_keys_init() {
    create_sysvars<SV_SYSTEM>({
        {"rec_cipher", rec_cipher, 0, sv_within(0, 255)},
        {"rec_key", rec_key, SV_NO_ECHO},
        {"enc_cipher", enc_cipher, 0, sv_within(0, 255)},
        {"enc_key", enc_key, SV_NO_ECHO},
    });
    tn_cmd_add("CIPHERS", list_ciphers, "List available encryption schemes & codes\r\n");
    tn_cmd_add(
        "KEY", [](tn_session& session) { key_command(session, "enc_key", enc_key); },
        "Show transmission encryption key\r\n");
    tn_cmd_add(
        "REC_KEY", [](tn_session& session) { key_command(session, "rec_key", rec_key); },
        "Show record encryption key\r\n");
}

recording_cipher record_cipher() {
    if (rec_cipher == 0) {
        return {};
    }
    const cipher_row* row = cipher_by_code(rec_cipher);
    row = row ? row : cipher_by_name("BF-CFB");
    log_printf(LOG_DEBUG, "RECORD: cipher %s selected for recording\n", row->name);
    return {row->code, rec_key.get()};
}

bool decipher_recorded(std::vector<uint8_t>& block, const pic_struct*& pic) {
    const int code = pic_cipher(*pic);
    if (code == 0) {
        return true;
    }
    const size_t start = sizeof *pic + pic->start_offset;
    std::vector<uint8_t> plain;
    if (!record_decipher(*pic, code, rec_key.get(), {block.data() + start, size_t(pic->size)}, plain)) {
        return false;
    }
    block.resize(start);
    block.insert(block.end(), plain.begin(), plain.end());
    auto* header = reinterpret_cast<pic_struct*>(block.data());
    header->size = int32_t(plain.size());
    header->flags &= ~PIC_CIPHER;
    pic = header;
    return true;
}

bool encipher_sent(pic_struct& header, int code, std::vector<uint8_t>& data) {
    std::vector<uint8_t> secret;
    const std::string key = enc_key.get();
    if (key.empty() || !record_encipher(header, code, key, data, secret)) {
        return false;
    }
    data = std::move(secret);
    header.size = int32_t(data.size());
    header.flags |= uint32_t(code) << 24;
    return true;
}
