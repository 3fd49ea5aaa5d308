import type { Actor } from "@plenvaro/contracts";
import type {
  CardFilter,
  FactCard,
  GapStatus,
  KnowledgeGap,
  KnowledgeHealth,
  KnowledgeHit,
  KnowledgeSource,
  SearchRequest,
} from "@plenvaro/knowledge";
import { z } from "zod";
import { idText, nameText, rangesBody } from "../org/org-requests.ts";

export const FACT_LAYERS = ["fact", "policy", "phrasing", "historical_case"] as const;
export const SALES_STAGES = ["presales", "postsales", "both"] as const;

const statement = z.string().trim().min(1).max(4000);
/** In UTC, as times are stored, since they are compared as text. */
const time = z.iso.datetime({ offset: true }).transform((text) => new Date(text).toISOString());
const valid = z.object({ from: time.optional(), until: time.optional() });
const subject = z.object({ type: nameText, id: idText.optional(), key: nameText });

export const NewCardBody = z.object({
  subject,
  statement,
  layer: z.enum(FACT_LAYERS).exclude(["historical_case"]).default("fact"),
  domain: nameText.default("knowledge"),
  sensitivity: z.enum(["public", "internal", "confidential", "restricted"]).default("internal"),
  scope: rangesBody.default([]),
  stage: z.enum(SALES_STAGES).optional(),
  valid: valid.default({}),
  /** The page that says so. */
  source_url: z
    .url({ protocol: /^https?$/ })
    .max(2000)
    .optional(),
});
export const CardPatchBody = z.object({ statement, stage: z.enum(SALES_STAGES), valid }).partial();
export const NewGapBody = z.object({ question: z.string().trim().min(1).max(500), subject: subject.optional() });
export const GapAnswerBody = z.object({ answer: z.string().max(4000) });

export interface FactCardView extends FactCard {
  /** Why it was made a historical case, where that happened by itself. */
  downgrade_reason?: string;
}

/** A card that the actor may not read is not found. Changing one takes its owner, or a position that writes knowledge. */
export interface FactCardsPort {
  list(actor: Actor, filter: CardFilter): FactCardView[];
  get(actor: Actor, id: string): FactCardView;
  search(actor: Actor, request: Pick<SearchRequest, "text" | "k" | "mode" | "stage">): KnowledgeHit[];
  health(): KnowledgeHealth;
  propose(actor: Actor, card: z.infer<typeof NewCardBody>): FactCardView;
  edit(actor: Actor, id: string, patch: z.infer<typeof CardPatchBody>): FactCardView;
  activate(actor: Actor, id: string): FactCardView;
  retire(actor: Actor, id: string): FactCardView;
  disable(actor: Actor, id: string): FactCardView;
  enable(actor: Actor, id: string): FactCardView;
  restoreLayer(actor: Actor, id: string): FactCardView;
}

export interface IntakePort {
  sources(): KnowledgeSource[];
  /** False when somebody has just deleted it. */
  deleteSource(actor: Actor, id: string): Promise<boolean>;
  /** The open ones, those first for which most people wait. */
  gapQueue(): KnowledgeGap[];
  gaps(filter: { status: GapStatus; after?: string; limit: number }): KnowledgeGap[];
  gap(id: string): KnowledgeGap;
  openGap(actor: Actor, gap: z.infer<typeof NewGapBody>): KnowledgeGap;
  answerGap(actor: Actor, id: string, answer: string): Promise<{ gap: KnowledgeGap; approval_item_id?: string }>;
  dismissGap(actor: Actor, id: string): KnowledgeGap;
}
