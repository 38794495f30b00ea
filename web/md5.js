// MD5 (RFC 1321): accounts keep the hash of "name:realm:password", which browsers log in with.

const SHIFTS = [[7, 12, 17, 22], [5, 9, 14, 20], [4, 11, 16, 23], [6, 10, 15, 21]];
const SINES = Array.from({ length: 64 }, (_, i) => Math.floor(Math.abs(Math.sin(i + 1)) * 2 ** 32));

function word(step, i) {
    return [i, (5 * i + 1) % 16, (3 * i + 5) % 16, (7 * i) % 16][step];
}

function mix(step, b, c, d) {
    return [(b & c) | (~b & d), (d & b) | (~d & c), b ^ c ^ d, c ^ (b | ~d)][step];
}

export function md5(text) {
    const bytes = new TextEncoder().encode(text);
    const data = new DataView(new ArrayBuffer(((bytes.length + 72) >> 6) << 6));
    bytes.forEach((byte, i) => data.setUint8(i, byte));
    data.setUint8(bytes.length, 0x80);
    data.setUint32(data.byteLength - 8, bytes.length * 8, true);

    const state = [0x67452301, 0xefcdab89, 0x98badcfe, 0x10325476];
    for (let block = 0; block < data.byteLength; block += 64) {
        let [a, b, c, d] = state;
        for (let i = 0; i < 64; i++) {
            const step = i >> 4;
            const sum = (a + mix(step, b, c, d) + SINES[i] + data.getUint32(block + 4 * word(step, i), true)) | 0;
            const shift = SHIFTS[step][i % 4];
            [a, b, c, d] = [d, (b + ((sum << shift) | (sum >>> (32 - shift)))) | 0, b, c];
        }
        [a, b, c, d].forEach((value, i) => state[i] = (state[i] + value) | 0);
    }
    const digest = new DataView(new ArrayBuffer(16));
    state.forEach((value, i) => digest.setInt32(4 * i, value, true));
    return Array.from(new Uint8Array(digest.buffer), byte => byte.toString(16).padStart(2, "0")).join("");
}
