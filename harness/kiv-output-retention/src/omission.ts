/** How much was left out. */
export type Omission = { kind: "none" } | { kind: "exact"; count: number };

export function omissionOf(count: number): Omission {
  return count === 0 ? { kind: "none" } : { kind: "exact", count };
}
