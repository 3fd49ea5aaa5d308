import { type ApprovalDecision, type ApprovalItem, isApprovedApproval } from "@plenvaro/contracts";
import { recordOf } from "@plenvaro/contracts/text";
import type { Knowledge } from "@plenvaro/knowledge";
import { createAdopter } from "@plenvaro/knowledge/imports";
import type { FaqImporter } from "./faq-importer.ts";
import { CARD_KIND, KEEP_ALL } from "./import-cards.ts";
import type { ImportContext } from "./import-context.ts";
import { RECHECK_OPTIONS, type Rechecks } from "./rechecks.ts";

type DecidedCard = ApprovalItem & { decision: ApprovalDecision };

/** What was done for a card. */
interface Outcome {
  /** The decision that it was done for. */
  decided: string;
  /** The fact cards that it retired. They come back if the card is reopened and decided otherwise. */
  retired: string[];
}

const KINDS: ReadonlySet<string> = new Set(Object.values(CARD_KIND));

/** Once for each decision of a person: the effect and the note of it are one transaction. */
export function followDecision(
  { brand, knowledge }: ImportContext,
  { faq, rechecks }: { faq: FaqImporter; rechecks: Rechecks },
  card_id: string,
): void {
  const found = brand.cards.get(card_id);
  if (!found?.decision || found.decision.by === "mandate" || !KINDS.has(found.kind)) return;
  const card = { ...found, decision: found.decision };
  const { by, at, action, selected_option_id, edited_payload } = card.decision;
  const isApproved = isApprovedApproval(card);
  if (!isApproved && card.state !== "rejected") return;

  const key = `knowledge_decision:${brand.id}:${card_id}`;
  const before = JSON.parse(knowledge.meta.get(key) ?? "null") as Outcome | null;
  const outcome: Outcome = { decided: [at, action, selected_option_id].join(" "), retired: before?.retired ?? [] };
  if (before?.decided === outcome.decided) return;

  knowledge.db.transaction(() => {
    if (card.kind === CARD_KIND.batch || card.kind === CARD_KIND.conflict) {
      outcome.retired = settleFacts(knowledge, card, new Set(outcome.retired));
    } else if (isApproved && card.kind === CARD_KIND.toggle) toggle(knowledge, card);
    else if (isApproved && card.kind === CARD_KIND.recheck) {
      const choice = RECHECK_OPTIONS.find(({ id }) => id === selected_option_id)?.id ?? "changed";
      rechecks.resolveCard(card_id, { workspace_id: brand.id, person_id: by }, choice);
    } else if (isApproved) {
      const source = knowledge.intake.getSource(card.subject.object.id);
      const uploader = { workspace_id: brand.id, person_id: String(recordOf(card.payload).uploader) };
      if (source) faq.schedule(uploader, source, edited_payload ?? card.payload);
    }
    knowledge.meta.set(key, JSON.stringify(outcome));
  });
}

/** Puts in force what the person kept. Gives the ids of what is now retired through this card. */
function settleFacts(knowledge: Knowledge, card: DecidedCard, retired: Set<string>): string[] {
  const { store, recheck } = knowledge;
  const { by, selected_option_id: chosen = KEEP_ALL, edited_payload = card.payload } = card.decision;
  const isChoice = isApprovedApproval(card) && card.kind === CARD_KIND.conflict && chosen !== KEEP_ALL;
  const kept = new Set(isChoice ? [chosen] : isApprovedApproval(card) ? idsIn(recordOf(edited_payload).card_ids) : []);
  const adopt = createAdopter(knowledge);
  for (const id of idsIn(recordOf(card.payload).card_ids)) {
    const status = store.getUnchecked(id)?.status;
    if (kept.has(id) && retired.delete(id)) recheck.retireSupersededBy(store.activate(id, by), by);
    else if (kept.has(id)) adopt(id, by);
    // What was in force before goes only where another statement was chosen over it.
    else if (status === "proposed" || (status === "active" && isChoice)) retired.add(store.retire(id, by).id);
  }
  return [...retired];
}

/** An edit may take cards off the list, and add none. */
function toggle({ store }: Knowledge, { payload, decision }: DecidedCard): void {
  const listed = (content: unknown) => {
    const { items } = recordOf(content);
    return new Set(idsIn(Array.isArray(items) ? items.map((item) => recordOf(item).id) : []));
  };
  const disabled = recordOf(payload).action === "disable";
  for (const id of listed(payload).intersection(listed(decision.edited_payload ?? payload))) {
    if ((store.getUnchecked(id)?.status ?? "retired") !== "retired") store.setDisabled(id, decision.by, disabled);
  }
}

function idsIn(list: unknown): string[] {
  return Array.isArray(list) ? list.filter((id) => typeof id === "string") : [];
}
