/*
 * Puts a proposed reply through two checks in turn. The marketplace check comes first, needs no
 * brand and looks at any channel; its refusal ends the matter. Only replies by email or chat go on
 * to the support module, whose judgment is reshaped into the verdict that the run gets.
 */
import type { Brand } from "../../assembly/brand.ts";
import type { DraftVerdict, GuardedDraft } from "../../runs/run-part.ts";
import { support } from "../feature.ts";
import { amazonDraftGuard } from "./amazon-draft-guard.ts";

/** What the rules say of a reply that a run proposes: first the marketplace's, then our own. */
export async function guardDraft(brand: Brand, draft: GuardedDraft): Promise<DraftVerdict | undefined> {
  const refused = amazonDraftGuard(draft);
  if (refused) return refused;
  const { channel, body, matter_id, thread_external_id, inbound_text, known_text, rewrites } = draft;
  if (!draft.is_reply || (channel !== "email" && channel !== "chat")) return undefined;
  const { judgment, autoReply } = await brand.use(support);
  // The judgment and the held note below have to ask about the same conversation, so the fallback
  // to the matter is settled once.
  const thread_id = thread_external_id ?? matter_id;
  const judged = await judgment.judgeDraft({
    channel,
    thread_id,
    inbound_text,
    reply_text: body,
    generated_by: "ai",
    known_text,
    rewrites,
  });
  if (!judged) return undefined;
  const { action, instruction = "", verdict, note } = judged;
  const { autonomous, results, blocking_gate, ruleset_hash } = verdict;
  const held = autoReply.heldNote(thread_id);
  // Only passed gates are listed here; one that blocks travels in `gate_verdict`.
  const gate_context = results.filter(({ status }) => status === "pass").map(({ gate }) => gate);
  if (action === "rewrite") return { action, rewrite_instruction: instruction, note, gate_context };
  return {
    action,
    note: held === undefined ? note : `${note}没有直接回：${held}`,
    gate_context,
    gate_verdict: { autonomous, ruleset_hash, ...(blocking_gate && { blocking_gate }) },
  };
}
