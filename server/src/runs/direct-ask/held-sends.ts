/*
 * Ends the wait of a mail held in its undo window: a release commits the card behind it, an undo
 * withdraws that card. Both read the card again through readCard, because it may have been decided
 * or edited while the mail waited. Notes on the matter tell later runs what became of the mail.
 */
import { isOpenApproval } from "@plenvaro/contracts";
import { faceOf } from "./card-face.ts";
import { commit, readCard, type Outcome } from "./commit.ts";
import type { DirectAskDeps, HeldSend } from "./ports.ts";

export type Release = { ok: true } | { ok: false; error: string };

const REWORKED = "卡上的稿子在窗口里改过，留着等人批。";

/** The mail's undo window has ended. */
export async function releaseHeld(deps: DirectAskDeps, row: HeldSend): Promise<Release> {
  if (!row.card) return { ok: true };
  const card = readCard(deps, row.card.approval_item_id);
  if (!card) return { ok: false, error: "这张卡不在了，没发出去。" };
  // Already decided by another path, so a second commit is avoided and the release counts as a
  // success, with no note.
  if (card.state !== "pending") return { ok: true };
  // A row without a revision passes, since the card is then compared with itself. With 3 on the
  // row and 4 on the card, the draft has changed since the order, so nothing is committed.
  if (card.revision !== (row.card.revision ?? card.revision)) {
    note(deps, row, (face) => `${face}没发出去：${REWORKED}先别说已经发了。`);
    return { ok: false, error: REWORKED };
  }
  const outcome = await commit(deps, card, {
    person_id: row.person_id,
    reason: row.card.reason,
    waitsOutWindow: false,
  });
  note(deps, row, (face) => face + releaseNote(outcome));
  if (outcome.kind === "error") return { ok: false, error: outcome.error };
  // This covers held and scheduled too, where the mail hasn't gone out yet; only the note tells
  // that apart from done.
  if (outcome.kind !== "apply_failed") return { ok: true };
  return { ok: false, error: `${outcome.unknown ? "不确定有没有发出去" : "没发出去"}：${outcome.error}` };
}

/** The person has taken the mail back. */
export async function undoHeld(deps: DirectAskDeps, row: HeldSend): Promise<void> {
  if (!row.card) return;
  const card = readCard(deps, row.card.approval_item_id);
  if (card && isOpenApproval(card)) await deps.withdraw?.(card.id, row.person_id);
  // The card of a failed row has been withdrawn above, but no note is added.
  if (row.state === "failed") return;
  note(deps, row, (face) => `用户在窗口里撤回了：${face}没有发出去。不要自己重发这一封，除非用户再明确说要发。`);
}

function releaseNote(outcome: Outcome): string {
  if (outcome.kind === "done") return "已发出去（窗口过了没有撤回）。";
  if (outcome.kind === "held" || outcome.kind === "scheduled") return "已批准，还没发出去；先别说已经发了。";
  if (outcome.kind === "apply_failed" && outcome.unknown) {
    return `不确定有没有发出去：${outcome.error}。请用户先核实；不要重发，也别说已经发了。`;
  }
  return `没发出去：${outcome.error}。可以在已处理里重试，或让我重新写；先别说已经发了。`;
}

function note({ notes }: DirectAskDeps, { card, input }: HeldSend, textFor: (face: string) => string): void {
  if (card?.matter_id === undefined) return;
  const to = input.to.map((entry) => (typeof entry === "string" ? entry : entry.email));
  notes.write(card.matter_id, textFor(faceOf({ to, subject: input.subject })));
}
