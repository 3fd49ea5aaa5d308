import { sleep } from "@quorvane-ai/kiv-util-values";

const PAUSE_MS = 20;
/** Far beyond what a loaded machine needs. It only keeps a failing test from asking for ever. */
const PATIENCE_MS = 60_000;

/** Asks until the answer is neither false nor nothing, for a state that no event announces. */
export async function until<Found>(look: () => Found | Promise<Found>): Promise<NonNullable<Exclude<Found, false>>> {
  const giveUpAt = performance.now() + PATIENCE_MS;
  while (performance.now() < giveUpAt) {
    const found = await look();
    if (found !== false && found !== undefined && found !== null) return found as NonNullable<Exclude<Found, false>>;
    await sleep(PAUSE_MS);
  }
  throw new Error(`It never came true: ${look.toString()}`);
}
