/*
 * Brings a send with an unknown outcome to a person and carries the answer back.
 * `askAboutUnresolved` puts up a question card, `followResolution` reads the decided card, and
 * `resolveOutbox` records the answer on the outbox row, logs an event and closes open questions.
 * `settleDelivery` then passes the outcome to the draft's card and the inbox. Question and row are
 * matched by a key made of the row's id and its attempt count.
 */
import type { OutboxResolution, OutboxRow, Resolved, ResolveInput } from "@plenvaro/channels/delivery";
import { isOpenApproval, type ApprovalItem } from "@plenvaro/contracts";
import { membersOf, textOf } from "@plenvaro/contracts/cards";
import type { Brand } from "../../assembly/brand.ts";
import type { MailContext } from "../mail-context.ts";
import { askOwner, chosenOptionOf } from "../owner-card.ts";
import type { Settlement } from "../slots.ts";
import { settleApprovalOnResolution } from "./card-retries.ts";

const OUTBOX_UNRESOLVED = "outbox_unresolved";

const OPTIONS = [
  { id: "confirm", label: "已经发出去了" },
  { id: "requeue", label: "没发出去，再发一次" },
  { id: "fail_terminal", label: "不发了" },
] as const;

/**
 * Keyed by the option ids above, so a new option needs an outcome here too.
 */
const OUTCOMES = { confirm: "sent", requeue: "resend", fail_terminal: "gave_up" } as const;

/** A person says what became of a send that nobody saw arrive. "requeue" really sends it once more. */
export async function resolveOutbox(context: MailContext, input: Omit<ResolveInput, "now">): Promise<Resolved> {
  const { brand, outbox } = context;
  const resolved = outbox.resolveByHuman({ ...input, now: brand.clock.now() });
  // A refused resolution ends here, before any event is logged or any card is touched.
  if (!resolved.ok) return resolved;
  const { outbox_id, resolution, by } = input;
  brand.events.append({
    type: "outbound.manual_resolution",
    actor: { kind: "person", id: by },
    subject: { type: "outbox", id: outbox_id },
    correlation: { trace_id: `tr_obx_res_${outbox_id}` },
    payload: { outbox_id, resolution },
  });
  // Questions still open are closed, since the row can also be resolved without its card being
  // decided.
  for (const { id } of cardsAbout(brand, resolved.record).filter(isOpenApproval))
    await brand.cards.expireNow(id, "已经处理了");
  await settleDelivery(context, { row: resolved.record, outcome: OUTCOMES[resolution], source: "manual", by });
  return resolved;
}

/** Tells whoever waits for the row. The row has its outcome either way, and the next beat looks at its card again. */
export async function settleDelivery(context: MailContext, settlement: Settlement): Promise<void> {
  const { brand } = context;
  const report = (error: unknown): void => brand.server.report(`settling ${settlement.row.id}`, error);
  // Each step catches its own error, so a card that can't be settled doesn't keep the inbox from
  // hearing of the outcome.
  await settleApprovalOnResolution(brand, settlement).catch(report);
  await context
    .inbox()
    .then((inbox) => inbox.onDeliverySettled?.(settlement))
    .catch(report);
}

/** One card for each attempt that ended unknown, and another only when that one ran out unanswered. */
export async function askAboutUnresolved({ brand }: MailContext, row: OutboxRow): Promise<void> {
  // An open or decided card for this attempt blocks a second one, so calling this again for the
  // same row doesn't repeat the question.
  if (cardsAbout(brand, row).some(({ state }) => state !== "expired")) return;
  const { id: outbox_id, attempts, approval_item_id } = row;
  // The draft lends its title, matter and recipients to the question. A row without a draft gets
  // the general title and no recipients of its own.
  const draft = approval_item_id === undefined ? undefined : brand.cards.get(approval_item_id);
  const matter_id = draft?.subject.matter_id;
  const question = {
    kind: OUTBOX_UNRESOLVED,
    dedupe_key: keyOf(row),
    title: draft ? `不确定发没发出去：${draft.title}` : "有一封信不确定发没发出去",
    summary: "发送时断了线，之后在已发送里也没找到它。请向对方或在邮箱里核实；再发一次的话，对方可能收到两封。",
    subject: { object: { type: "outbox", id: outbox_id }, ...(matter_id && { matter_id }) },
    payload: { outbox_id, attempts, approval_item_id },
    options: [...OPTIONS],
  };
  await askOwner(
    brand,
    question,
    draft?.routing.recipients.map(({ person }) => person),
  );
}

export function outboxResolutionOf(
  card: ApprovalItem,
): { outbox_id: string; resolution: OutboxResolution } | undefined {
  const outbox_id = textOf(membersOf(card.payload).outbox_id);
  // Matching against OPTIONS turns a missing or unknown choice into undefined, and then the card
  // resolves nothing.
  const resolution = OPTIONS.find(({ id }) => id === chosenOptionOf(card))?.id;
  return card.kind === OUTBOX_UNRESOLVED && outbox_id && resolution ? { outbox_id, resolution } : undefined;
}

/** A decision counts for the attempt that it was asked about: heard again after a crash, it requeues no later one. */
export async function followResolution(context: MailContext, card: ApprovalItem): Promise<void> {
  const decided = outboxResolutionOf(card);
  const row = decided && context.outbox.get(decided.outbox_id);
  if (!decided || !row || !card.decision || keyOf(row) !== card.dedupe_key) return;
  await resolveOutbox(context, { ...decided, by: card.decision.by });
}

function cardsAbout({ cards }: Brand, row: OutboxRow): ApprovalItem[] {
  return cards.list({ kind: OUTBOX_UNRESOLVED, dedupe_key: keyOf(row) });
}

/**
 * Attempt 2 of row "a" gives "outbox_unresolved:a:2". Once the row counts 3 attempts, the old
 * card's key no longer matches.
 */
function keyOf({ id, attempts }: OutboxRow): string {
  return `${OUTBOX_UNRESOLVED}:${id}:${attempts}`;
}
