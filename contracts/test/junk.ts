import assert from "node:assert/strict";
import { inspect } from "node:util";
import * as fc from "fast-check";

const DEPTH = 20_000;
const INHERITED_NAMES = ["constructor", "__proto__", "toString", "valueOf", "hasOwnProperty"];

function nested(wrap: (inner: unknown) => unknown): unknown {
  let value: unknown = "bottom";
  for (let level = 0; level < DEPTH; level += 1) value = wrap(value);
  return value;
}

const DEEP_VALUES = [nested((inner) => [inner]), nested((inner) => ({ items: [inner] }))];

/** Texts that nobody means to send: half an emoji, names that every object inherits, brackets that never close. */
export const junkText: fc.Arbitrary<string> = fc.oneof(
  fc.constantFrom("", " ", "\ud83d", "\ude00", "好\ud83d", "\0", "[".repeat(DEPTH), ...INHERITED_NAMES),
  fc.string(),
  fc.string({ unit: "binary" }),
);

/** Any value of the wrong kind. Its records use `keys`, so that the junk gets past a function's first look. */
export function junk(keys: readonly string[] = []): fc.Arbitrary<unknown> {
  const leaf = fc.oneof(
    junkText,
    fc.constantFrom(undefined, null, true, false, 0, -1, 1.5, 1e21, Number.NaN, Infinity),
    // Behind an index, since the library would walk the whole of a constant.
    fc.nat(DEEP_VALUES.length - 1).map((index) => DEEP_VALUES[index]),
  );
  const key = fc.constantFrom(...keys, ...keys, ...INHERITED_NAMES);
  const around = (inner: fc.Arbitrary<unknown>): fc.Arbitrary<unknown> =>
    fc.oneof(
      leaf,
      fc.array(inner, { maxLength: 3 }),
      fc.array(fc.tuple(key, inner), { maxLength: 8 }).map((entries) => Object.fromEntries(entries)),
    );
  return around(around(around(leaf)));
}

/** Calls each function with junk for every argument, and fails with the name and the arguments of one that throws. */
export async function assertSurvivesJunk(
  functions: Record<string, (...values: never[]) => unknown>,
  keys: readonly string[] = [],
): Promise<void> {
  const value = junk(keys);
  const calls = await fc.sample(fc.tuple(fc.oneof(value, junkText), value, value), { numRuns: 300, seed: 1 });
  for (const [name, read] of Object.entries(functions)) {
    for (const values of calls) {
      try {
        Reflect.apply(read, undefined, values);
      } catch (error) {
        assert.fail(`${name} threw ${String(error)} for ${inspect(values, { depth: 4, maxStringLength: 40 })}`);
      }
    }
  }
}
