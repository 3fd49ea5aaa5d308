/**
 * Makes a value and everything reachable through its visible members immutable, in place.
 *
 * What was frozen before is walked too: its own members may still be mutable. Cancellation signals stay as they are, so
 * that they can still fire; so do views on byte buffers, which the platform refuses to freeze.
 */
export function deepFreeze<T>(value: T): T {
  const visited = new Set<object>();
  const waiting: [holder: object, key: string][] = [];
  const visit = (member: unknown): void => {
    if (typeof member !== "object" || member === null || visited.has(member)) return;
    if (member instanceof AbortSignal || ArrayBuffer.isView(member)) return;
    visited.add(member);
    Object.freeze(member);
    for (const key of Object.keys(member).reverse()) waiting.push([member, key]);
  };

  visit(value);
  for (let next = waiting.pop(); next !== undefined; next = waiting.pop()) {
    const [holder, key] = next;
    visit((holder as Record<string, unknown>)[key]);
  }
  return value;
}
