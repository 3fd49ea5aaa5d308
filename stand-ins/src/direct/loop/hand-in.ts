/*
 * Hands refunds and reply drafts to the run's operations and records the cards that come of them.
 * Either kind is first built into a payload, then checked against what this run has already handed
 * in, and only then submitted. A new card is added to the turn's outputs and announced through its
 * sink, so later steps can see it.
 */
import { canonicalJson, type JsonObject } from "@plenvaro/contracts";
import type { DraftPayload, StageIntent, ToolResult } from "@plenvaro/contracts/runs";
import { isRecord } from "@quorvane-ai/kiv-util-values";
import type { DraftAnswer } from "../guards/draft-rewrite.ts";
import { buildDraftPayload, buildStageIntent } from "./card-payloads.ts";
import type { Turn } from "./running-turn.ts";

const STAGE_NOT_CREATED = "not_approved：这笔退款没有提上去，没有出卡。";

export async function stageRefund(turn: Turn, input: JsonObject): Promise<ToolResult> {
  const intent = buildStageIntent(turn, input);
  if ("status" in intent) return intent;
  // The key leaves out the notes: the same amount on the same order with a reworded reason is a
  // repeat, and gets the earlier result.
  return once(turn, [intent.kind, intent.target, intent.money], () => stage(turn, intent));
}

export async function draftReply(turn: Turn, input: JsonObject): Promise<ToolResult> {
  const payload = buildDraftPayload(turn, input);
  if ("status" in payload) return payload;
  // Here the whole payload counts except the request, so a changed word in the body makes a new
  // draft. So does a refund staged in between, since its id is part of the payload.
  return once(turn, { ...payload, request: null }, () => draft(turn, payload));
}

/** A model that repeats itself gets the first answer again: no second refund, no second mail. */
async function once(turn: Turn, what: unknown, handIn: () => Promise<ToolResult>): Promise<ToolResult> {
  const key = canonicalJson(what);
  const earlier = turn.handedIn.get(key);
  if (earlier) return earlier;
  const result = await handIn();
  // Only success is remembered, so a call that failed or was refused can be tried again with the
  // same input.
  if (result.status === "ok") turn.handedIn.put(key, result);
  return result;
}

async function stage(turn: Turn, intent: StageIntent): Promise<ToolResult> {
  const result = await turn.operations.stage(intent);
  if (result.status !== "ok") return result;
  const change_id = textIn(result.data, "change_id");
  // An ok without a change_id becomes an error, and no card is recorded for it.
  if (change_id === undefined) return { status: "error", reason: STAGE_NOT_CREATED };
  turn.outputs.push({ kind: "staged_change", change_id });
  turn.sink({ type: "change.staged", change_id });
  return result;
}

async function draft(turn: Turn, payload: DraftPayload): Promise<ToolResult> {
  let result: ToolResult | undefined;
  // The callback passes on only a rewrite reason, a card id or nothing. The full answer is kept in
  // result, because its status and data are needed after the guard has finished.
  const outcome = await turn.guards.draftRewrite.submit(async (attempt): Promise<DraftAnswer> => {
    const answer = await turn.operations.createDraft(attempt);
    if (answer.status === "rewrite") return { rewrite: answer.reason };
    result = answer;
    const approval_item_id = answer.status === "ok" ? textIn(answer.data, "approval_item_id") : undefined;
    return approval_item_id === undefined ? undefined : { approval_item_id };
  }, payload);

  if (outcome.kind === "rewrite") return { status: "blocked", reason: outcome.text };
  // The server's own refusal says more than that there is no card.
  if (result && result.status !== "ok") return result;
  if (outcome.kind === "not_created") return { status: "error", reason: outcome.reason };
  noteDraft(turn, outcome.approval_item_id);
  return { status: "ok", data: result?.data };
}

/** A reworked draft lands on the card that it came from, which is still one card. */
function noteDraft({ outputs, sink }: Turn, approval_item_id: string): void {
  // A known id adds neither a second output nor a second event, though the call still succeeds.
  if (outputs.some((output) => output.kind === "draft" && output.approval_item_id === approval_item_id)) return;
  outputs.push({ kind: "draft", approval_item_id });
  sink({ type: "proposal.created", approval_item_id, kind: "outbound_draft" });
}

function textIn(data: unknown, field: string): string | undefined {
  const value = isRecord(data) ? data[field] : undefined;
  return typeof value === "string" ? value : undefined;
}
