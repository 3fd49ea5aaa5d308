// A browser's own digest is asynchronous, and missing on a page that is served without TLS. This one keys a cache and
// guards no secret.

const BLOCK_BYTES = 64;
const ROUNDS = 64;

/**
 * Trial division by the smaller primes already found. For 2 the list is still empty, and `every`
 * is true.
 */
const PRIMES: number[] = [];
for (let candidate = 2; PRIMES.length < ROUNDS; candidate++) {
  if (PRIMES.every((prime) => candidate % prime !== 0)) PRIMES.push(candidate);
}

/**
 * The first 32 bits after the point, wrapped to a signed integer by `| 0`. The square root of 2
 * gives 0x6a09e667.
 */
const fractionBits = (root: number): number => ((root % 1) * 2 ** 32) | 0;
const ROUND_CONSTANTS = PRIMES.map((prime) => fractionBits(Math.cbrt(prime)));
const INITIAL_STATE = PRIMES.slice(0, 8).map((prime) => fractionBits(Math.sqrt(prime)));

/**
 * `>>>` fills with zeros; `>>` would smear the sign bit of a negative word over the result.
 */
const rotate = (word: number, bits: number): number => (word >>> bits) | (word << (32 - bits));

/** SHA-256 (FIPS 180-4) of a text's UTF-8 bytes, in lower-case hex. */
export function sha256Hex(text: string): string {
  const message = padded(new TextEncoder().encode(text));
  // One buffer serves all blocks, so `expand` must rewrite its 64 words before `compress` reads
  // them.
  const schedule = new DataView(new ArrayBuffer(ROUNDS * 4));
  let state = INITIAL_STATE;
  for (let offset = 0; offset < message.byteLength; offset += BLOCK_BYTES) {
    expand(message, offset, schedule);
    state = compress(state, schedule);
  }
  // Words are signed here: without `>>> 0` a negative one would print a minus sign, and without
  // the padding leading zeros would be lost.
  return state.map((word) => (word >>> 0).toString(16).padStart(8, "0")).join("");
}

function padded(bytes: Uint8Array): DataView {
  // The 9 extra bytes are the 0x80 marker and the 8-byte length. A text of 55 bytes fits one
  // block; 56 bytes need two.
  const blocks = new Uint8Array(Math.ceil((bytes.length + 9) / BLOCK_BYTES) * BLOCK_BYTES);
  blocks.set(bytes);
  blocks[bytes.length] = 0x80;
  const message = new DataView(blocks.buffer);
  message.setBigUint64(blocks.length - 8, BigInt(bytes.length * 8));
  return message;
}

function expand(message: DataView, offset: number, schedule: DataView): void {
  const word = (round: number): number => schedule.getInt32(round * 4);
  for (let round = 0; round < 16; round++) schedule.setInt32(round * 4, message.getInt32(offset + round * 4));
  for (let round = 16; round < ROUNDS; round++) {
    const far = word(round - 15);
    const near = word(round - 2);
    const sigma0 = rotate(far, 7) ^ rotate(far, 18) ^ (far >>> 3);
    const sigma1 = rotate(near, 17) ^ rotate(near, 19) ^ (near >>> 10);
    // The sum may exceed 32 bits; `setInt32` keeps the low 32, which is the addition modulo 2^32
    // that the algorithm needs.
    schedule.setInt32(round * 4, word(round - 16) + sigma0 + word(round - 7) + sigma1);
  }
}

function compress(state: readonly number[], schedule: DataView): number[] {
  let [a = 0, b = 0, c = 0, d = 0, e = 0, f = 0, g = 0, h = 0] = state;
  for (const [round, constant] of ROUND_CONSTANTS.entries()) {
    const choice = (e & f) ^ (~e & g);
    const majority = (a & b) ^ (a & c) ^ (b & c);
    const first = h + (rotate(e, 6) ^ rotate(e, 11) ^ rotate(e, 25)) + choice + constant + schedule.getInt32(round * 4);
    const second = (rotate(a, 2) ^ rotate(a, 13) ^ rotate(a, 22)) + majority;
    // The right side is evaluated in full before anything is assigned, so the shift uses the old
    // values.
    [a, b, c, d, e, f, g, h] = [(first + second) | 0, a, b, c, (d + first) | 0, e, f, g];
  }
  // Returns a new array, which leaves `INITIAL_STATE` intact for the next text.
  return [a, b, c, d, e, f, g, h].map((word, index) => (word + (state[index] ?? 0)) | 0);
}
