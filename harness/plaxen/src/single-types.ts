/*
 * Checks and resolves values that have no member schemas. Each resolver throws on a misfit or
 * returns a list that starts with the resolved value. `bitset` may add a second entry, the names
 * that can stand in the input instead of the number, as when 1 turns into `["read"]`. `constant`
 * and `is` compare with what the node itself holds, while `string` and `number` apply the rules in
 * `meta`.
 */
import { mismatch } from "./mismatch.ts";
import { checkRange, isMultiple } from "./number-rules.ts";
import { sameContent } from "./plain-values.ts";
import type { Resolver } from "./resolution.ts";
import { typeExpression, typeNames } from "./text.ts";
import { ValidationError } from "./validation-error.ts";

export const any: Resolver = (value) => [value];

export const constant: Resolver = (value, node, options) => {
  if (!sameContent(value, node.value)) throw mismatch(typeExpression(node), value, options);
  return [value];
};

export const string: Resolver = (value, { meta }, options) => {
  if (typeof value !== "string") throw mismatch("string", value, options);
  // A fresh expression each time: one with the flag "g" or "y" remembers where its last match ended.
  if (meta.pattern && !new RegExp(meta.pattern.source, meta.pattern.flags).test(value)) {
    const { source, flags } = meta.pattern;
    throw new ValidationError(`expect string to match regexp /${source}/${flags}`, options);
  }
  checkRange(value.length, meta, "string length", options);
  return [value];
};

export const number: Resolver = (value, { meta }, options) => {
  if (typeof value !== "number" || Number.isNaN(value)) throw mismatch("number", value, options);
  checkRange(value, meta, "number", options);
  // Steps count from `min`, or from 0 without one: with min -0.05 and step 0.01, 1.1 is step 115.
  if (meta.step && !isMultiple(value, meta.min ?? 0, meta.step)) {
    throw mismatch(`number multiple of ${meta.step}`, value, options);
  }
  return [value];
};

export const boolean: Resolver = (value, _node, options) => {
  if (typeof value !== "boolean") throw mismatch("boolean", value, options);
  return [value];
};

export const func: Resolver = (value, _node, options) => {
  if (typeof value !== "function") throw mismatch("function", value, options);
  return [value];
};

export const is: Resolver = (value, node, options) => {
  // Objects inherit a `constructor`, so only the node's own one says that a type was given.
  const type = Object.hasOwn(node, "constructor") ? node.constructor : undefined;
  // A schema that went through JSON has lost a class that was given itself.
  const fits =
    type === undefined || (typeof type === "function" ? value instanceof type : typeNames(value).includes(type));
  if (!fits) throw mismatch(typeExpression(node), value, options);
  return [value];
};

export const bitset: Resolver = (value, node, options) => {
  const bits = Object.entries(node.bits ?? {});
  // Names without a bit count for nothing: with write as 2, `["write", "other"]` joins to 2.
  const join = (names: readonly unknown[]): number =>
    bits.reduce((sum, [name, bit]) => (names.includes(name) ? sum | bit : sum), 0);
  const written = node.meta.default;
  const fallback = Array.isArray(written) ? join(written) : written;

  if (Array.isArray(value)) {
    for (const item of value) if (typeof item !== "string") throw mismatch("string", item, options);
    const flags = join(value);
    return flags === fallback ? [flags] : [flags, value];
  }
  if (typeof value !== "number") throw mismatch("number or array", value, options);
  // A zero bit would match every number. With read 1, write 2 and all 3, the value 3 yields all
  // three names, while 9 yields only read, joins to 1 and stays a number.
  const names = bits.filter(([, bit]) => bit !== 0 && (value & bit) === bit).map(([name]) => name);
  // A number with bits that have no name must stay a number, or resolving the input again would lose them.
  return value === fallback || join(names) !== value ? [value] : [value, names];
};
