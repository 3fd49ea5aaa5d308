/** How a boolean is stored. */
export function boolValue(value: unknown): 0 | 1 {
  // Converts between application values and the forms in which columns hold them.
  return value ? 1 : 0;
}

/**
 * Text is false only when empty, "0" or "false" in any case, so "no" counts as true; null is
 * false.
 */
export function toBool(stored: unknown): boolean {
  if (typeof stored === "boolean") return stored;
  if (typeof stored === "number" || typeof stored === "bigint") return Boolean(stored);
  return typeof stored === "string" && !["", "0", "false"].includes(stored.toLowerCase());
}

/**
 * Text needs only a numeric start: "12px" gives 12. Null gives NaN, not 0.
 */
export function toNumber(stored: unknown): number {
  if (typeof stored === "number") return stored;
  if (typeof stored === "bigint") return Number(stored);
  return typeof stored === "string" ? Number.parseFloat(stored) : Number.NaN;
}

/** Bytes as they are, or from hexadecimal text. */
export function toBytes(stored: unknown): Uint8Array | undefined {
  if (stored instanceof Uint8Array) return stored;
  return typeof stored === "string" ? Buffer.from(stored, "hex") : undefined;
}
