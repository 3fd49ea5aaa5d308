/** From 0 to 1. Models often answer in percent. */
export function confidenceIn(value: unknown): number | undefined {
  if (typeof value !== "number" || Number.isNaN(value)) return undefined;
  return Math.min(1, Math.max(0, value > 1 ? value / 100 : value));
}
