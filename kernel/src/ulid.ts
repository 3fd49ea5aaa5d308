import { invalidInput } from "./kernel-error.ts";

const DIGITS = "0123456789ABCDEFGHJKMNPQRSTVWXYZ";
const TIME_LENGTH = 10;
const RANDOM_LENGTH = 16;
const TIME_LIMIT = 2 ** 48;

/** The first ten characters of an id. */
export function encodeTime(time: number): string {
  if (!Number.isInteger(time) || time < 0 || time >= TIME_LIMIT) {
    throw invalidInput(`ulid timestamp out of range: ${time}`);
  }
  let text = "";
  for (let rest = time; text.length < TIME_LENGTH; rest = Math.floor(rest / DIGITS.length)) {
    text = DIGITS.charAt(rest % DIGITS.length) + text;
  }
  return text;
}

/**
 * Makes ids for instants. Each is greater than the one before, even when the clock stalls or steps back, and greater
 * than `last`, the greatest that an earlier factory gave.
 */
export function createUlidFactory(random: () => number, last?: string): (at: string) => string {
  const known = last === undefined ? [] : Array.from(last, (digit) => DIGITS.indexOf(digit));
  let time = last === undefined ? -1 : known.slice(0, TIME_LENGTH).reduce((sum, digit) => sum * DIGITS.length + digit);
  let noise = known.slice(TIME_LENGTH);

  const begin = (ms: number): void => {
    time = ms;
    noise = Array.from({ length: RANDOM_LENGTH }, () => Math.floor(random() * DIGITS.length));
  };

  return (at) => {
    const ms = Date.parse(at);
    if (Number.isNaN(ms)) throw invalidInput("clock.now() is not a valid ISO-8601 instant");
    if (ms > time) begin(ms);
    else if (!increment(noise)) begin(time + 1);
    return encodeTime(time) + noise.map((digit) => DIGITS.charAt(digit)).join("");
  };
}

/** Adds one to a number, given by its digits. False when it has no room left. */
function increment(digits: number[]): boolean {
  for (let place = digits.length - 1; place >= 0; place -= 1) {
    const digit = digits[place] ?? 0;
    digits[place] = (digit + 1) % DIGITS.length;
    if (digit + 1 < DIGITS.length) return true;
  }
  return false;
}
