/*
 * Moves on the matters that were waiting for a setup card. `resumeMatters` starts their runs again
 * once the card is settled, while `reissue` withdraws a card that can't be decided and asks again
 * for each matter. Both go through the record's waiting list one by one and finish the record only
 * after that loop, so an interruption leaves it unfinished. The timelines serve two ends: they
 * tell people what happened, and they show whether a matter was already resumed.
 */
import { type ApprovalItem, isApprovedApproval } from "@plenvaro/contracts";
import { membersOf } from "@plenvaro/contracts/cards";
import { finalPayload } from "@plenvaro/txn";
import { resumption } from "../runs/resumption/feature.ts";
import { withdrawUnanswered } from "../schedule/index.ts";
import { work } from "../work/feature.ts";
import { askConnections, askTarget, type SetupContext } from "./asking.ts";
import type { SetupPayload } from "./card-forms.ts";
import { valuesOf } from "./fields.ts";
import type { CardRecord, WaitingMatter } from "./state.ts";

const ACTOR = { kind: "system", id: "setup" } as const;
const NEWEST_ENTRIES = 50;

/** Each matter once. It leaves the record when its run has begun, and a crash in between shows on its timeline. */
export async function resumeMatters(
  context: SetupContext,
  card: ApprovalItem,
  payload: SetupPayload,
  { waiting }: CardRecord,
): Promise<void> {
  const { brand, records } = context;
  const manager = await brand.use(resumption);
  // A target may no longer be registered by now; the card's title then stands in for its name.
  const names =
    payload.form === "setup"
      ? context.target(payload.target)?.name
      : payload.needs.map(({ label }) => label).join("、");
  // `wasResumed` looks for exactly this text on the timeline, so it has to come out the same on a
  // second pass. The saved values therefore go into the note only.
  const text = `「${names ?? card.title}」办好了，接着做刚才停下的事`;
  const note = [text, ...(isApprovedApproval(card) ? savedLines(card, payload) : [])].join("\n");
  for (const matter of waiting) {
    const { matter_id, run_id, assignment_id } = matter;
    const permission = { card_id: card.id, matter_id, run_id, assignment_id, by: card.decision?.by ?? "", payload: {} };
    // A resume that rejects is reported and doesn't stop the matters after it.
    if (!(await wasResumed(context, matter, text))) {
      await manager
        .resume(permission, text, note)
        .catch((error: unknown) => brand.server.report(`resuming ${matter_id} after its setup`, error));
    }
    records.leave(card.id, matter);
  }
  records.finish(card.id);
  await withdrawUnanswered(brand, card.id, ACTOR.id);
}

/** Asks again, for a card that nobody who has it can decide any more. */
export async function reissue(
  context: SetupContext,
  card: ApprovalItem,
  payload: SetupPayload,
  { waiting }: CardRecord,
): Promise<void> {
  const { brand, records } = context;
  const matters = (await brand.use(work)).work;
  await withdrawUnanswered(brand, card.id, ACTOR.id);
  // One at a time, since the card that the first matter raises must exist before the others can
  // join it.
  for (const matter of waiting) {
    const { matter_id, run_id, person_id, assignment_id } = matter;
    // Person and assignment are those of the waiting matter, while the role is taken from the old
    // card.
    const actor = { workspace_id: brand.id, person_id, assignment_id, role_id: card.role_id ?? "" };
    const ask = { actor, matter_id, run_id, why: payload.why };
    // The first raises the card, and the others join it.
    const next = await (payload.form === "connect_request"
      ? askConnections(
          context,
          ask,
          payload.needs.map(({ service }) => service),
          payload.needs.some(({ state }) => state === "reauth"),
        )
      : askTarget(context, payload.target, { ...ask, prepared: payload.fields, isChange: payload.change }));
    // Asking again can give no card at all, and then the matter is told that it stops here.
    const outcome = next ? "换人来办" : "也没有别人能定，这件事先停在这里";
    await tellMatters(context, [matter], `「${card.title}」原来等的人现在定不了，${outcome}。`);
    // Only a new card gets a line that links to it, after the status line. The matter is looked up
    // again because it may be gone.
    const line = next && ({ kind: "card", text: next.title, actor: ACTOR, approval_item_id: next.id } as const);
    if (line && matters.getMatter(matter_id)) matters.appendEvent(matter_id, line);
  }
  // Last, so that after a crash the matters hear at least that their card is gone.
  records.finish(card.id);
}

export async function tellMatters(
  { brand }: SetupContext,
  waiting: readonly WaitingMatter[],
  text: string,
): Promise<void> {
  const matters = (await brand.use(work)).work;
  for (const { matter_id } of waiting) {
    if (matters.getMatter(matter_id)) matters.appendEvent(matter_id, { kind: "status", text, actor: ACTOR });
  }
}

async function wasResumed(
  { brand }: SetupContext,
  { matter_id, since }: WaitingMatter,
  text: string,
): Promise<boolean> {
  const matters = (await brand.use(work)).work;
  // A matter that no longer exists counts as resumed, so no run is started for it and it just
  // leaves the record.
  if (!matters.getMatter(matter_id)) return true;
  const { timeline } = matters.timelinePage(matter_id, { limit: NEWEST_ENTRIES });
  // `since` keeps an earlier round apart: the same setting may have been completed before, with
  // the same text, and that entry must not stop this resume.
  return timeline.some((entry) => entry.kind === "run" && entry.text === text && entry.at >= since);
}

/** What the person has saved, for the agent. */
function savedLines(card: ApprovalItem, payload: SetupPayload): string[] {
  if (payload.form !== "setup") return [];
  // The same reading of the card as when it was saved, so the agent hears of no field that
  // `valuesOf` leaves out, such as a cleared optional one or one whose key or label looks like a
  // secret.
  const values = valuesOf({ fields: payload.fields, values: membersOf(finalPayload(card)).values });
  return payload.fields.flatMap(({ key, label }) => (values[key] === undefined ? [] : `${label}：${values[key]}`));
}
