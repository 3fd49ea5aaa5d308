/*
 * Gives the support desk one function for asking the brand's model, which answers with text or
 * undefined. Failed calls are reported here and don't reach the caller. After a failure the
 * function stays silent for a while, and that pause is shared by everyone who holds the same
 * function.
 */
import { MINUTE_MS } from "@plenvaro/contracts/durations";
import type { Brand } from "../assembly/brand.ts";
import { SUPPORT_ROLE_ID } from "../mail/feature.ts";
import { holderOfRole } from "../mail/index.ts";
import { models as modelsFeature } from "../models/feature.ts";

export interface ModelQuestion {
  system?: string;
  prompt: string;
  run_id: string;
  purpose: "run" | "classify";
}

/** Asks the brand's model on the account of the support desk. Nothing without an answer. */
export type AskModel = (question: ModelQuestion) => Promise<string | undefined>;

const DEADLINE_MS = MINUTE_MS;
const PAUSE_MS = 5 * MINUTE_MS;

export function createSupportModel(brand: Brand): AskModel {
  // Kept in memory for this one function, so a restart forgets the pause.
  let pausedUntilMs = 0;
  return async ({ system, prompt, run_id, purpose }) => {
    // The mailboxes wait for each answer. With a model that hangs, only the first mail costs them the deadline.
    const isPaused = Date.parse(brand.clock.now()) < pausedUntilMs;
    const complete =
      isPaused || brand.halt.isHalted("model") ? undefined : (await brand.use(modelsFeature)).modelFunction();
    const holder = holderOfRole(brand, SUPPORT_ROLE_ID) ?? brand.anchor()?.assignment;
    if (!complete || !holder) return undefined;
    const { id: assignment_id, role_id } = holder;
    try {
      const { text, stopped } = await complete({
        messages: [
          ...(system === undefined ? [] : [{ role: "system" as const, content: system }]),
          { role: "user", content: prompt },
        ],
        meta: { workspace_id: brand.id, assignment_id, role_id, run_id, purpose },
        signal: AbortSignal.any([brand.disposal, AbortSignal.timeout(DEADLINE_MS)]),
      });
      // Text from a call that was stopped is dropped, as it may be cut short.
      if (!stopped) return text;
      brand.disposal.throwIfAborted();
      throw new Error("The model gave no answer in time.");
    } catch (error) {
      if (brand.disposal.aborted) return undefined;
      // Counted from the failure, not from the question: asked at 12:00 and timed out at 12:01,
      // the model is tried again from 12:06. A brand that is shutting down has returned before
      // this, without a pause or a report.
      pausedUntilMs = Date.parse(brand.clock.now()) + PAUSE_MS;
      brand.server.report(`asking the support desk's model (${run_id})`, error);
      return undefined;
    }
  };
}
