/*
 * Revises a scheduled-task card by starting a run on its matter, with a brief that holds the old
 * proposal and the person's words. The old card is withdrawn only after the run has started, so
 * each earlier refusal leaves it untouched. The result then tells whether the card was withdrawn,
 * replaced or decided in the meantime.
 */
import type { RevisionResult } from "@plenvaro/api/routes/cards/lifecycle";
import { isOpenApproval, type ApprovalItem } from "@plenvaro/contracts";
import { membersOf, textOf } from "@plenvaro/contracts/cards";
import { EXTERNAL_FENCE } from "@plenvaro/contracts/text";
import type { Brand } from "../../assembly/brand.ts";
import { work as workFeature } from "../../work/feature.ts";
import { messageOf, notRewritten } from "./not-rewritten.ts";
import type { RevisionRequest } from "./reviser.ts";

const NO_MATTER = "这条定时找不到它属于哪件事，没法交给 AI 改，卡没动。可以点「不要」，再让 AI 按你的意思重新提一条。";
/**
 * The keys are also the type of what makeWay returns, so a new outcome there needs a message here.
 */
const HANDED_OVER = {
  withdrawn: "交给 AI 改了。这张卡先收回，它会按你的意思重新提一条。",
  superseded: "AI 按你的意思重新提了一条，去看新的那张卡。",
  decided: "交给 AI 改了。这张卡在这期间已经处理过了，留意它重新提的那一条。",
};

export function isScheduledTaskCard({ kind }: ApprovalItem): boolean {
  return kind === "scheduled_task";
}

/** A schedule is no text to rewrite: a run on its matter proposes another, and the old card makes way for that. */
export async function handToRun(brand: Brand, { item, text, actor }: RevisionRequest): Promise<RevisionResult> {
  const payload = membersOf(item.payload);
  if (payload.form === "patrol_paused") return notRewritten("这张卡只问恢复不恢复，没有可改的时间或措辞。卡没动。");
  const { work } = await brand.use(workFeature);
  // The matter named on the card's subject wins over the one in its payload.
  const matter = work.getMatter(item.subject.matter_id ?? textOf(payload.matter_id) ?? "");
  if (!matter) return notRewritten(NO_MATTER);
  try {
    const { person_id, assignment_id } = actor;
    const { run_id } = await work.run(matter.id, { person_id, assignment_id, brief: briefOf(item, text) });
    if (run_id === undefined) return notRewritten("没能交给 AI 改：这里没有能做事的 AI");
  } catch (error) {
    return notRewritten(`没能交给 AI 改：${messageOf(error)}`);
  }
  // Withdrawing before the run had started would lose the proposal whenever the start failed.
  const { settled, approval_item_id } = await makeWay(brand, item.id, actor.person_id);
  brand.events.append({
    type: "card.revise_handed_to_run",
    actor: { kind: "person", id: actor.person_id },
    subject: { type: "approval_item", id: item.id },
    payload: { approval_item_id: item.id, kind: "scheduled_task", settled },
  });
  return { outcome: "handed_to_run", message: HANDED_OVER[settled], approval_item_id };
}

/**
 * The card's content goes through the fence as material to read, while the person's words stand
 * outside it as the request.
 */
function briefOf({ title, summary, payload }: ApprovalItem, text: string): string {
  return [
    "用户看了下面这条定时的确认卡，要改。这张卡已经收回；按他的意思用 schedule_create 重新提一条，没提到的地方照旧。",
    EXTERNAL_FENCE.fencePayload({ title, summary, schedule: payload }),
    `他要改的：${text}`,
  ].join("\n");
}

/** The run may have been quicker, or a colleague. */
async function makeWay(
  { cards }: Brand,
  id: string,
  by: string,
): Promise<{ settled: keyof typeof HANDED_OVER; approval_item_id?: string }> {
  // Read afresh, because the card may have changed while the run was being started.
  const current = cards.require(id);
  const { state, links } = isOpenApproval(current) ? await cards.withdraw(id, by) : current;
  // Checked before the state, so a withdrawn card that already has a successor is reported as
  // superseded, with the new card's id.
  if (links.superseded_by) return { settled: "superseded", approval_item_id: links.superseded_by };
  return { settled: state === "withdrawn" ? "withdrawn" : "decided" };
}
