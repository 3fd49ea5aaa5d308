/*
 * Builds checks for stored values out of small predicates, and wraps them as schemas that throw on
 * a mismatch.
 */
import type { ValueSchema } from "@quorvane-ai/kiv-session-projection";
import { isRecord } from "@quorvane-ai/kiv-util-values";

type Test = (value: unknown) => boolean;

export function shape(members: Readonly<Record<string, Test>>): Test {
  // Members not named here are ignored. A missing one is tested as undefined, which is how
  // `optional` lets it pass.
  return (value) => isRecord(value) && Object.entries(members).every(([name, test]) => test(value[name]));
}

export function listOf(test: Test): Test {
  return (value) => Array.isArray(value) && value.every((item) => test(item));
}

export function optional(test: Test): Test {
  return (value) => value === undefined || test(value);
}

/** Checks a stored state or a view. One that fails is folded from the log again. */
export function schemaOf<Value>(what: string, test: Test): ValueSchema<Value> {
  return {
    parse(value) {
      if (!test(value)) throw new TypeError(`token meter: the ${what} is malformed`);
      return value as Value;
    },
  };
}
