import { MINUTE_MS } from "@plenvaro/contracts/durations";
import { waitFor } from "@quorvane-ai/kiv-util-values";
import type { Brand } from "../assembly/brand.ts";
import { schedule } from "../schedule/feature.ts";
import { isBackgroundStopped } from "../schedule/index.ts";
import { mail } from "./feature.ts";

export const MAIL_BEAT_MS = MINUTE_MS;

/**
 * Each brand has a timer of its own and no scheduled task: a first sync takes minutes, and would hold up the tasks of
 * all brands. It stands still whenever the brand's tasks do.
 */
export function startMailTimer({ id, server }: Brand): void {
  const { timers } = server.shared(mail);
  if (timers.has(id)) return;
  timers.add(id);
  server.every(`the mail timer of ${id}`, MAIL_BEAT_MS, async (signal) => {
    if (isBackgroundStopped(server, id) || server.shared(schedule).holds.some((isHeld) => isHeld(id))) return;
    // The brand's stop waits for the beat, after it has told the sync to end.
    await waitFor((await server.brands.forWorkspace(id).use(mail)).beat(), signal);
  });
}
