import { mismatch } from "./mismatch.ts";
import type { Annotations } from "./node-types.ts";
import type { ResolveOptions } from "./resolution.ts";

export function checkRange(value: number, { min, max }: Annotations, what: string, options: ResolveOptions): void {
  // A schema that went through JSON has null for an infinite bound.
  if (value > (max ?? Infinity)) throw mismatch(`${what} <= ${max}`, value, options);
  if (value < (min ?? -Infinity)) throw mismatch(`${what} >= ${min}`, value, options);
}

/** Whether `value` lies a multiple of `step` away from `base`, as people count: 0.3 is a multiple of 0.1. */
export function isMultiple(value: number, base: number, step: number): boolean {
  const size = Math.abs(step);
  const fraction = /^\d+\.(\d+)$/.exec(String(size))?.[1];
  if (fraction === undefined) return (value - base) % size === 0;
  const places = fraction.length;
  return Math.abs(shiftPoint(value, places) - shiftPoint(base, places)) % shiftPoint(size, places) === 0;
}

/** Multiplies by a power of ten on the decimal text, where no binary rounding gets in. */
function shiftPoint(value: number, places: number): number {
  const text = String(value);
  const [whole = "", fraction] = text.split(".");
  if (fraction === undefined || text.includes("e")) return value * 10 ** places;
  const padded = fraction.padEnd(places, "0");
  return Number(`${whole}${padded.slice(0, places)}.${padded.slice(places)}`);
}
