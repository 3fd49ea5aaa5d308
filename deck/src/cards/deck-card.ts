import type {
  ApprovalLinks,
  ApprovalOption,
  ApprovalPriority,
  ApprovalState,
  Evidence,
  Proposer,
  RecordRef,
  RiskClass,
} from "@plenvaro/contracts";
import type { ContentVariants } from "./content/slots.ts";
import type { DetailSection } from "./detail/section.ts";
import type { CardAction } from "./keys/actions.ts";
import type { CardLayout } from "./keys/card-kinds.ts";
import type { ChatBlock } from "./projection/chat.ts";

export type PriorityBand = "P0" | "P1" | "P2" | "P3";

export type CardSource = "todo" | "conversation" | "system";

/** A card as one person sees it in the workstation. */
export interface DeckCard {
  id: string;
  /** The revision that is shown. */
  version: number;
  /** The viewer's own, and only while they can decide this version. */
  decision_token?: string;
  kind: string;
  change_kind?: string;
  layout: CardLayout;
  /** Translation keys, where the workstation has words for them. */
  category_key?: string;
  verb_keys: Partial<Record<CardAction, string>>;
  status: ApprovalState;
  priority: ApprovalPriority;
  priority_band: PriorityBand;
  risk_class: RiskClass;
  title: string;
  summary: string;
  content_variants: ContentVariants;
  position_id: string;
  role_id?: string;
  channel?: string;
  source: CardSource;
  highlights: Highlight[];
  evidence_chips: EvidenceChip[];
  entity_chips: EntityChip[];
  available_actions: CardAction[];
  action_labels: Partial<Record<CardAction, string>>;
  /** Why approving won't really carry the change out. */
  wiring?: CardWiring;
  options?: ApprovalOption[];
  routed_note?: string;
  reconfirm?: boolean;
  chat?: ChatBlock;
  original?: { thread_id: string };
  due_at?: string;
  expires_at?: string;
  detail: CardDetail;
  dedupe_key?: string;
  snooze_count: number;
  merge_count: number;
  /** The cards that a folded card stands for, itself first. */
  merged?: CardVersion[];
}

export interface CardVersion {
  id: string;
  version: number;
}

export interface CardDetail {
  /** Without secret and private keys. */
  payload: Record<string, unknown>;
  precheck: Evidence["precheck"];
  citations: NonNullable<Evidence["citations"]>;
  links: ApprovalLinks;
  created_at: string;
  updated_at: string;
  proposer: Proposer;
  /** `dropped_refs` records are referred to, but withheld from this viewer. */
  enrichment: { dropped_refs: number };
  diff?: { before?: unknown; after?: unknown; summary?: string };
  sections?: DetailSection[];
}

export interface Highlight {
  type: string;
  text: string;
}

export interface EvidenceChip {
  label_key: string;
  params?: Record<string, string | number>;
}

export interface EntityChip extends RecordRef {
  label: string;
}

export interface CardWiring {
  state: "demo" | "not_wired";
  reason: string;
  /** The card only tells, so it can be approved although nothing carries it out. */
  notice?: { todo: boolean };
}

/** A record's name; null where the record is withheld from the viewer; nothing where no name is known. */
export type LabelOf = (ref: RecordRef) => string | null | undefined;
