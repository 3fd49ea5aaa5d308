/*
 * Defines the contract for content updates: the schemas for request bodies, the views sent back
 * and the ports that do the work. Input types are inferred from the schemas, so validation and
 * signatures change together. Updates come by two ways, a feed of items for the brand and official
 * updates for a position, and each has its own diff, apply and rollback. Edits to single rows
 * stand beside them with a port of their own.
 */
import type { ContentRow, PositionUpdates } from "@plenvaro/contracts/content";
import type { SectionChange } from "@plenvaro/skills";
import { z } from "zod";
import { idText } from "../org/org-requests.ts";

export type { ContentRow };

export const UPDATE_POLICIES = ["ask", "auto_clean", "off"] as const;
export const PART_CHOICES = ["keep_mine", "use_new", "use_ai"] as const;

/**
 * `value` is optional for every `op`, so the schema also accepts an "add" or "edit" without one.
 */
export const RowEditSchema = z.object({
  op: z.enum(["hide", "edit", "add"]),
  item_id: idText,
  value: z.record(z.string(), z.json()).optional(),
});

export const modeBody = z.object({ mode: z.enum(["ask", "auto"]) });
export const policyBody = z.object({ policy: z.enum(UPDATE_POLICIES) });
const choice = z.object({ choice: z.enum(PART_CHOICES), text: z.string().max(8_000).optional() });
/**
 * Both fields are optional, so {} is a valid body. A choice for part "intro" of item "seo" goes
 * under the key "seo#intro"; `text` can carry the wording to go with it.
 */
export const applyBody = z.object({
  item_ids: z.array(idText).max(200).optional(),
  /** By "<item id>#<part key>". */
  choices: z.record(idText, choice).optional(),
});
export const mergeBody = z.object({ item_id: idText, part_key: idText });
/**
 * The list is the complete set of edits for a target and not an addition to it, so the cap of 500
 * is on the total.
 */
export const rowEditsBody = z.object({ edits: z.array(RowEditSchema).max(500) });

export type FeedMode = z.infer<typeof modeBody>["mode"];
export type UpdatePolicy = (typeof UPDATE_POLICIES)[number];
export type PartChoice = z.infer<typeof choice>;
export type RowEdit = z.infer<typeof RowEditSchema>;

export type CheckOutcome =
  | { status: "ok"; carded: string[]; applied: string[] }
  | { status: "off"; reason: string }
  | { status: "failed"; reason: string; detail: string };
/**
 * Both keys are required, so each source reports for itself and one can fail while the other is
 * "ok".
 */
export type CheckOutcomes = Record<"feed" | "official", CheckOutcome>;

export interface FeedItemView {
  item_id: string;
  title: string;
  version_in_use?: string;
  applied?: { version: string; at: string; by: string };
  available?: { version: string; summary: string };
  skipped_version?: string;
  open_conflicts: number;
}

export interface FeedView {
  /** Why updates are switched off. */
  off?: string;
  mode: FeedMode;
  last_checked_at?: string;
  items: FeedItemView[];
}

/**
 * `from_version` may be missing, so a step needn't start from an earlier version.
 */
interface VersionStep {
  item_id: string;
  title: string;
  from_version?: string;
  to_version: string;
}

export interface FeedDiff extends VersionStep {
  sections: SectionChange[];
}

export interface OfficialDiff extends VersionStep {
  kind: string;
  applied: boolean;
  parts: ReviewPart[];
}

/** One change of an update, with what the brand has made of that place. */
export interface ReviewPart {
  /**
   * Names the part within its item. It is the second half of a key in `choices` and the `part_key`
   * of a merge request.
   */
  key: string;
  label: string;
  change: "added" | "changed" | "removed";
  before?: string;
  after?: string;
  edited?: boolean;
  mine?: string;
  clash?: boolean;
  mergeable?: boolean;
  /**
   * One of PART_CHOICES, so the value read here can be sent back as a `choice`.
   */
  chosen?: PartChoice["choice"];
}

export interface DigestEntry {
  item_id: string;
  kind: string;
  name: string;
  version: string;
  from_version?: string;
  title: string;
  summary: string;
  /** "kept": the brand has edits, which the update doesn't touch. */
  mine: "none" | "kept" | "clash";
  /** It is new to the brand. */
  added: boolean;
  urgent: boolean;
}

export interface PositionUpdateView {
  position_id: string;
  linked: boolean;
  policy: UpdatePolicy;
  can_apply: boolean;
  pending: DigestEntry[];
  /** A broken one has lost its files, and takes no effect until they are downloaded again. */
  applied: { item_id: string; title: string; version: string; at: string; by: string; broken: boolean }[];
  card_id?: string;
  summary?: PositionUpdates;
}

/** For one person. All but `view` and `diff` refuse somebody who may not decide for the position. */
export interface PositionUpdatesPort {
  view(): Promise<PositionUpdateView>;
  diff(item_id: string): Promise<OfficialDiff>;
  apply(input: z.infer<typeof applyBody>): Promise<PositionUpdateView>;
  rollback(item_id: string): Promise<PositionUpdateView>;
  skip(): Promise<PositionUpdateView>;
  setPolicy(policy: UpdatePolicy): Promise<PositionUpdateView>;
  /**
   * `text` may be missing, so callers have to handle a merge that yields no draft.
   */
  aiMerge(input: z.infer<typeof mergeBody>): Promise<{ text?: string }>;
}

export interface RowEditsPort {
  get(target: string): { target: string; edits: RowEdit[]; rows: ContentRow[] };
  /**
   * Returns the same shape as `get`, so a caller sees the rows with the new edits without asking
   * again.
   */
  set(target: string, edits: RowEdit[]): ReturnType<RowEditsPort["get"]>;
}

export interface ContentUpdatesPort {
  check(): Promise<CheckOutcomes>;
  feed: {
    view(): FeedView;
    diff(item_id: string): FeedDiff;
    setMode(mode: FeedMode): FeedView;
    /**
     * `by` is the id of the person acting. The feed belongs to the brand, so the person is given
     * per call, whereas `position` takes them once.
     */
    apply(item_id: string, by: string): Promise<FeedView>;
    rollback(item_id: string, by: string): Promise<FeedView>;
  };
  /**
   * Binds a position and a person and returns at once; the work, and any refusal, comes with the
   * calls on the result.
   */
  position(position_id: string, person_id: string): PositionUpdatesPort;
  rowEdits: RowEditsPort;
}
