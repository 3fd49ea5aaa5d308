import { isDeepStrictEqual } from "node:util";
import type { Fiber } from "@quorvane-ai/trellon";
import { volatileEntries } from "@quorvane-ai/trellon-volatile";

/** Puts the values of a new config into the holders that the running plugin reads. Tells whether one changed. */
export function refillVolatile(fiber: Fiber, config: unknown): boolean {
  const resolved = fiber.ctx.waterfall("internal/config", fiber, () => config);
  const fresh = new Map(volatileEntries(resolved).map(({ path, ref }) => [JSON.stringify(path), ref]));
  let hasChanged = false;
  for (const { path, ref } of volatileEntries(fiber.effectiveConfig)) {
    const value = fresh.get(JSON.stringify(path))?.get();
    if (isDeepStrictEqual(ref.get(), value)) continue;
    ref.set(value);
    hasChanged = true;
  }
  return hasChanged;
}
