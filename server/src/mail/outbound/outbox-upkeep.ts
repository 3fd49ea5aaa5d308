import { reasonOf, sendStateOfOutbox, type OutboxRow } from "@plenvaro/channels/delivery";
import { reportSendState } from "../../cards/index.ts";
import type { Road } from "../channels.ts";
import { retryDelivery, settleApprovalOnResolution } from "./card-retries.ts";
import { channelOfCard } from "./deliver-card.ts";
import { askAboutUnresolved, settleDelivery } from "./resolution.ts";
import { wasSent } from "./send-mail.ts";

/** A row that the provider took and never files stays due, so a beat must not try them all. */
const MOST_CHECKS = 10;
const MOST_RETRIES = 50;

/** The outbox's share of a beat: the lease janitor, the drain, reconcile, and the cards that wait for them. */
export async function tendOutbox(road: Road): Promise<void> {
  const { brand, outbox } = road;
  const nowMs = (): number => Date.parse(brand.clock.now());
  const forEach = async (rows: OutboxRow[], step: (road: Road, row: OutboxRow) => Promise<void>): Promise<void> => {
    for (const row of rows) {
      if (brand.disposal.aborted) return;
      await step(road, row).catch((error: unknown) => brand.server.report(`tending ${row.id}`, error));
    }
  };
  for (const row of outbox.store.expiredLeases(nowMs())) tellTimeline(road, outbox.expireLease(row, brand.clock.now()));
  if (!brand.halt.isHalted("outbound")) await forEach(outbox.store.dueForDrain(nowMs(), MOST_RETRIES), drain);
  await forEach(outbox.store.dueForReconcile(nowMs(), MOST_CHECKS), reconcile);
  await forEach(outbox.store.unresolved(), askAboutUnresolved);
  const failed = brand.cards.list({ kind: "outbound_draft", state: ["apply_failed"] });
  await forEach(
    failed.flatMap(({ id }) => outbox.latest(id) ?? []),
    catchCardUp,
  );
}

async function drain(road: Road, row: OutboxRow): Promise<void> {
  const { brand, outbox } = road;
  const { approval_item_id } = row;
  if (approval_item_id === undefined) return;
  const card = brand.cards.get(approval_item_id);
  const sender = card && channelOfCard(road, card)?.account;
  if (sender && road.holds.of(sender.connection_id)) return;
  const outcome = await retryDelivery(brand, {
    approval_item_id,
    kind: row.status === "prepared" ? "orphan" : "retry",
  });
  if (outcome === "gone") outbox.giveUpRetry(row, "draft_gone", brand.clock.now());
  // A card that failed again without an attempt was refused, and would be at every beat. A row that has moved stays.
  if (outcome === "retried" && brand.cards.get(approval_item_id)?.state === "apply_failed") {
    tellTimeline(road, outbox.giveUpRetry(row, "retry_refused", brand.clock.now()));
  }
}

async function reconcile(road: Road, row: OutboxRow): Promise<void> {
  const { brand, outbox } = road;
  const evidence = (await isFiledAsSent(road, row)) ? { source: "sent_folder" } : undefined;
  const { record, outcome } = outbox.recordReconcile(row, evidence, brand.clock.now());
  if (outcome !== "confirmed" || row.status !== "sent_unknown") return;
  await settleDelivery(road, { row: record, outcome: "sent", source: "reconcile", by: brand.server.startup.person_id });
}

/** A mailbox that can't be reached shows nothing. That leads to a person in the end, and never to a send. */
async function isFiledAsSent({ brand, list }: Road, { id, message_id }: OutboxRow): Promise<boolean> {
  for (const { adapter } of list.refresh()) {
    const report = (error: unknown): void => brand.server.report(`looking for ${id} among the sent mail`, error);
    if (await adapter.findSent(message_id).catch(report)) return true;
  }
  return false;
}

/** A crash or the halt may have come between a row's outcome and its card's. */
async function catchCardUp({ brand }: Road, row: OutboxRow): Promise<void> {
  const isGivenUp = row.status === "failed_terminal" && row.last_error === "manual_fail_terminal";
  if (!wasSent(row) && !isGivenUp) return;
  const by = row.resolved_by ?? brand.server.startup.person_id;
  await settleApprovalOnResolution(brand, { row, outcome: isGivenUp ? "gave_up" : "sent", source: "reconcile", by });
}

/** For a state that no attempt of the card ends in. */
function tellTimeline({ brand }: Road, row: OutboxRow | undefined): void {
  if (row?.approval_item_id === undefined) return;
  const reason = reasonOf(row);
  reportSendState(brand, row.approval_item_id, { state: sendStateOfOutbox(row), ...(reason && { reason }) });
}
