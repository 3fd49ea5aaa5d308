/*
 * Turns an approved knowledge card into an active company fact. It skips cards that are undecided,
 * refused, marked as not knowledge or already handled, takes the person's wording over the
 * proposed one, then proposes and activates the fact in one transaction and announces it.
 */
import { ApiError } from "@plenvaro/api";
import { type ApprovalItem, isApprovedApproval } from "@plenvaro/contracts";
import { recordOf } from "@plenvaro/contracts/text";
import type { Brand } from "../assembly/brand.ts";
import { knowledge } from "../knowledge/feature.ts";
import { announce } from "./learning-context.ts";

const NOT_KNOWLEDGE = "not_knowledge";
const LAYERS = ["fact", "policy", "phrasing", "historical_case"] as const;

/** Puts the statement of an approved card in force, as the person left it. Once: the note is in the same transaction. */
export async function onKnowledgeCardDecided(brand: Brand, card: ApprovalItem): Promise<void> {
  const { decision } = card;
  if (!decision || !isApprovedApproval(card) || decision.selected_option_id === NOT_KNOWLEDGE) return;
  const { db, store, meta } = await brand.use(knowledge);
  const noteKey = `knowledge_update:${brand.id}:${card.id}`;
  // A card can be reported as decided more than once; the note from the first time ends every
  // later call here.
  if (meta.get(noteKey) !== undefined) return;

  const [payload, edited] = [recordOf(card.payload), recordOf(decision.edited_payload)];
  // Only missing values fall through to the next. A text that the person emptied counts as their
  // edit, so it ends in the error below and doesn't bring the proposed statement back.
  const written = edited.text ?? edited.statement ?? payload.statement;
  const statement = typeof written === "string" ? written.trim() : "";
  if (statement === "") throw new ApiError("invalid_input", "知识卡没有正文，无法写入");
  const { by } = decision;
  const fact = db.transaction(() => {
    const { id } = store.propose({
      layer: LAYERS.find((layer) => layer === payload.layer) ?? "fact",
      domain: "company",
      scope: [],
      sensitivity: "internal",
      subject: { type: "company", key: typeof payload.candidate_key === "string" ? payload.candidate_key : card.id },
      statement,
      provenance: [{ source: "document", ref: `approval:${card.id}`, at: brand.clock.now() }],
      confidence: { value: 0.9, state: "probable" },
      valid: {},
      owner: by,
      created_by: { kind: "person", id: by },
    });
    meta.set(noteKey, id);
    return store.activate(id, by);
  });
  // Announced after the transaction, so a write that was rolled back is never reported.
  announce(brand, "knowledge.card.activated", { card_id: fact.id, layer: fact.layer }, card);
}
