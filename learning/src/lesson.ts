import { type LessonStrength, STRENGTH_CONFIDENCE } from "@plenvaro/skills";
import { ruleText, semanticKey } from "./rule-text.ts";

export const LESSON_STATUSES = ["pooled", "proposed", "accepted", "ignored", "refuted"] as const;
export type LessonStatus = (typeof LESSON_STATUSES)[number];

export type LessonSignal = "reject" | "edit_diff" | "redirect" | "reflection" | "tool_retry";

/** "example": what a person wrote into a draft. "anti_example": what they took out. "boundary": a policy they chose. */
export type LessonKind = "rule" | "example" | "anti_example" | "boundary";

export interface LessonEvidence {
  /** The person's words, or the text that the lesson was drawn from. */
  quote: string;
  at: string;
  run_id?: string;
  approval_item_id?: string;
  /** Where it differs from the lesson's. */
  signal?: LessonSignal;
  before?: string;
  after?: string;
  deleted?: string[];
  /** Stands for the set of tools that the role had. */
  tool_surface?: string;
}

/** Whose work teaches a lesson, and which skill it would change. */
export interface LessonOrigin {
  workspace_id: string;
  assignment_id: string;
  /** Empty where no run was involved. */
  run_id: string;
  applies_to: { skill: string; section_id?: string };
}

export interface LessonDraft extends LessonOrigin {
  kind: LessonKind;
  signal: LessonSignal;
  strength: LessonStrength;
  text: string;
  confidence: number;
  semantic_key: string;
  evidence: LessonEvidence[];
}

export interface Lesson extends LessonDraft {
  id: string;
  hits: number;
  status: LessonStatus;
  created_at: string;
  updated_at: string;
  proposed_at?: string;
  runs: string[];
  assignments: string[];
}

export interface LessonSpec extends Pick<LessonDraft, "text" | "kind" | "signal" | "strength"> {
  confidence?: number;
  evidence: LessonEvidence;
  section_id?: string;
}

export function build({ workspace_id, assignment_id, run_id, ...input }: LessonOrigin, spec: LessonSpec): LessonDraft {
  const { kind, signal, strength, section_id = input.applies_to.section_id } = spec;
  const applies_to = { skill: input.applies_to.skill, ...(section_id !== undefined && { section_id }) };
  const text = ruleText(spec.text);
  return {
    workspace_id,
    assignment_id,
    run_id,
    applies_to,
    kind,
    signal,
    strength,
    text,
    confidence: spec.confidence ?? STRENGTH_CONFIDENCE[strength],
    evidence: [spec.evidence],
    semantic_key: semanticKey({ ...applies_to, kind, text }),
  };
}

/** With the key of the new text, so that it merges with what says the same. */
export function withText(draft: LessonDraft, text: string): LessonDraft {
  return { ...draft, text, semantic_key: semanticKey({ ...draft.applies_to, kind: draft.kind, text }) };
}

export function dedupeByKey(lessons: readonly LessonDraft[]): LessonDraft[] {
  const byKey = new Map<string, LessonDraft>();
  for (const lesson of lessons) {
    const kept = byKey.get(lesson.semantic_key);
    if (!kept) {
      byKey.set(lesson.semantic_key, { ...lesson, evidence: [...lesson.evidence] });
      continue;
    }
    kept.confidence = Math.max(kept.confidence, lesson.confidence);
    for (const record of lesson.evidence) {
      if (!kept.evidence.some(({ quote, at }) => quote === record.quote && at === record.at))
        kept.evidence.push(record);
    }
  }
  return [...byKey.values()];
}

export function hitsOf(lessons: readonly Pick<Lesson, "hits">[]): number {
  return lessons.reduce((sum, { hits }) => sum + hits, 0);
}
