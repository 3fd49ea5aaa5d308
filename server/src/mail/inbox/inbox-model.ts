/*
 * Gives the inbox short model calls that end in a value or in undefined, so that its callers need
 * no error handling for a failed call. Both kinds of call first check the brand's halt, then add
 * the same sort of metadata and the brand's disposal signal, and send a rejection to one shared
 * reporter.
 */
import type { CallMeta } from "@plenvaro/model-gateway";
import type { Brand } from "../../assembly/brand.ts";
import type { Models } from "../../models/models.ts";
import type { Prompt } from "./sorting/prompts.ts";

/** The brand's model for the inbox's short calls, which belong to no run. */
export interface InboxModel {
  isAvailable(): boolean;
  /** Nothing without a model. A failure is reported as "<task>_failed" and gives nothing, too. */
  ask(task: string, messages: Prompt): Promise<string | undefined>;
  /** The probability of yes, where the brand's model gives probabilities itself. */
  nativeJudge(task: string): ((question: string, text: string) => Promise<number | undefined>) | undefined;
}

export function createInboxModel(brand: Brand, models: Models): InboxModel {
  const signal = brand.disposal;
  const isHalted = (): boolean => brand.halt.isHalted("model");
  // A brand without an anchor still gets valid metadata, from the two fallback ids.
  const metaOf = (task: string): CallMeta => {
    const { id = "asg_unknown", role_id = "common.member" } = brand.anchor()?.assignment ?? {};
    return { workspace_id: brand.id, assignment_id: id, role_id, run_id: `run_${task}`, purpose: "extraction" };
  };
  // Once the brand is being disposed of, a failed call is expected, so it is not reported. The
  // handler returns undefined, which becomes the result of the call.
  const reported =
    (task: string) =>
    (error: unknown): undefined => {
      if (!signal.aborted) brand.server.report(`${task}_failed`, error);
    };
  return {
    isAvailable: () => !isHalted() && models.modelFunction() !== undefined,
    async ask(task, messages) {
      const complete = isHalted() ? undefined : models.modelFunction();
      // Without a model the whole chain is skipped and the result is undefined. The reporter is
      // the second argument of then, so it handles a rejected call.
      return complete?.({ messages, meta: metaOf(task), signal }).then(({ text }) => text.trim(), reported(task));
    },
    nativeJudge(task) {
      // Halt and availability are checked when the judge is requested, not when it is used, so a
      // caller should request one shortly before it asks its question.
      const decisions = isHalted() ? undefined : models.gateway().decisions;
      if (!decisions?.available || !decisions.native) return undefined;
      return (prompt, text) =>
        decisions
          .decide({
            purpose: task,
            input: [{ type: "text", text }],
            questions: [{ id: "fits", kind: "noul", prompt }],
            meta: metaOf(task),
            signal,
          })
          .then(({ answers }) => answers[0]?.yes, reported(task));
    },
  };
}
