#pragma once

// The ciphers and keys of recorded and of sent pictures: settings that nobody is shown.

#include "pictures/picture.h"
#include "recording/storedpicture.h"

#include <cstdint>
#include <vector>

void recording_keys_init(); // registers settings and the commands CIPHERS, KEY and REC_KEY

recording_cipher record_cipher(); // for what is recorded from now on

// A picture as it is stored: deciphers its data in place. False without the right key; `pic` stays its
// header.
bool decipher_recorded(std::vector<uint8_t>& block, const pic_struct*& pic);

// For a client who asks for a cipher: false when it has no key or isn't there.
bool encipher_sent(pic_struct& header, int code, std::vector<uint8_t>& data);
