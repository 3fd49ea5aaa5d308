/*
 * Decides whether a new draft strengthens a stored lesson or becomes a lesson of its own, and
 * moves lessons through their statuses afterwards. A draft is compared with the lessons of the
 * same workspace, assignment and skill, then saved either merged or under a new id. Later calls
 * mark, reword, retire or erase what is stored. The pool holds no lessons itself: a change reads a
 * lesson, builds an altered copy and puts the whole of it back into the store.
 */
import type { Clock } from "@plenvaro/core";
import { CONFIDENCE_CAP, CONFIRMATION_STEP, IGNORE_DECAY, MERGE_SIMILARITY, SkillError } from "@plenvaro/skills";
import type { Lesson, LessonDraft, LessonStatus } from "../lesson.ts";
import { keySimilarity } from "../rule-text.ts";
import type { LessonFilter, SqliteLearningStore } from "./learning-store.ts";

export interface Contributor {
  workspace_id: string;
  assignment_ids: readonly string[];
}

export type PoolHealth = Record<LessonStatus, number>;

/** A lesson keeps only its latest evidence and runs. Its `hits` go on counting. */
const KEPT_SIGHTINGS = 20;

/**
 * The factor by which `mark` multiplies the confidence. It applies on each call, so marking a
 * lesson ignored twice lowers it twice. After `refuted` the confidence is 0, and marking the
 * lesson accepted later multiplies that 0 and leaves it there.
 */
const CONFIDENCE_KEPT: Record<LessonStatus, number> = {
  pooled: 1,
  proposed: 1,
  accepted: 1,
  ignored: IGNORE_DECAY,
  refuted: 0,
};

/** Lessons enter without bothering anybody, and one that is seen again gains confidence instead of piling up. */
export class LearningPool {
  readonly store: SqliteLearningStore;
  private readonly clock: Clock;
  private readonly nextId: () => string;

  constructor({ store, clock, nextId }: { store: SqliteLearningStore; clock: Clock; nextId: () => string }) {
    this.store = store;
    this.clock = clock;
    this.nextId = nextId;
  }

  pool(draft: LessonDraft): Lesson {
    const { workspace_id, assignment_id, run_id, applies_to } = draft;
    const now = this.clock.now();
    const own = this.list({ workspace_id, assignment_ids: [assignment_id], skill: applies_to.skill });
    // The store lists by id, so where several lessons would take the draft, the one with the
    // lowest id gets it.
    const target = own.find((lesson) => takesMerge(lesson, draft));
    if (target) return this.save(merged(target, draft, now));
    const seen = { hits: 1, runs: run_id ? [run_id] : [], assignments: [assignment_id] };
    return this.save({ id: this.nextId(), ...draft, ...seen, status: "pooled", created_at: now, updated_at: now });
  }

  list(filter: LessonFilter): Lesson[] {
    return this.store.list(filter);
  }

  /** Leaves out those that were erased. */
  getMany(ids: readonly string[]): Lesson[] {
    return ids.flatMap((id) => this.store.get(id) ?? []);
  }

  /**
   * Only `proposed` writes `proposed_at`; for another status the earlier value is carried over
   * with the rest of the lesson. An id that the store doesn't return throws `not_found` before
   * anything is written.
   */
  mark(id: string, status: LessonStatus, at = this.clock.now()): Lesson {
    const lesson = this.require(id);
    const confidence = rounded(lesson.confidence * CONFIDENCE_KEPT[status]);
    return this.save({
      ...lesson,
      status,
      confidence,
      updated_at: at,
      ...(status === "proposed" && { proposed_at: at }),
    });
  }

  /** The key stays, so that the correction which taught it still merges into it. */
  reword(id: string, text: string, at = this.clock.now()): Lesson {
    return this.save({ ...this.require(id), text, updated_at: at });
  }

  /** That a tool kept failing says nothing once the role has other tools. */
  retireStaleToolLessons(run: { workspace_id: string; assignment_id: string; tool_surface: string }): number {
    const { workspace_id, assignment_id, tool_surface } = run;
    // `merged` appends new evidence, so the last record is the latest sighting, and its set of
    // tools decides. Proposed and accepted lessons stay as they are. A retired one isn't lost: a
    // later failure that merges into it makes it pooled again.
    const stale = this.list({
      workspace_id,
      assignment_ids: [assignment_id],
      status: "pooled",
      signal: "tool_retry",
    }).filter(({ evidence }) => evidence.at(-1)?.tool_surface !== tool_surface);
    for (const lesson of stale)
      this.save({ ...lesson, status: "ignored", confidence: 0, updated_at: this.clock.now() });
    return stale.length;
  }

  /** Nothing is deleted: a promotion still counts who contributed. */
  archiveContributor(contributor: Contributor): number {
    // Accepted lessons aren't open and keep their status. A second call finds nothing pooled or
    // proposed and returns 0.
    const open = this.list({ ...contributor, status: ["pooled", "proposed"] });
    for (const { id } of open) this.mark(id, "ignored");
    return open.length;
  }

  eraseContributor(contributor: Contributor): number {
    return this.erase(this.list(contributor));
  }

  /** Evidence quotes drafts, and drafts name customers. `subject` is in lower case. */
  eraseMentioning(workspace_id: string, subject: string): number {
    const mentions = ({ text, evidence }: Lesson) => JSON.stringify([text, evidence]).toLowerCase().includes(subject);
    return this.erase(this.list({ workspace_id }).filter(mentions));
  }

  rejectedKeys(workspace_id: string): Set<string> {
    return new Set(this.store.rejected(workspace_id).map(({ semantic_key }) => semantic_key));
  }

  private erase(lessons: readonly Lesson[]): number {
    for (const { id } of lessons) this.store.delete(id);
    return lessons.length;
  }

  private require(id: string): Lesson {
    const lesson = this.store.get(id);
    if (!lesson) throw new SkillError("not_found", `lesson 不存在：${id}`);
    return lesson;
  }

  private save(lesson: Lesson): Lesson {
    this.store.put(lesson);
    return lesson;
  }
}

/**
 * Grouping yields no row for a status without lessons, so the zeros must be there first.
 */
export function poolHealth({ store }: LearningPool, workspace_id: string): PoolHealth {
  const health = { pooled: 0, proposed: 0, accepted: 0, ignored: 0, refuted: 0 };
  for (const { status, count } of store.countByStatus(workspace_id)) health[status] = count;
  return health;
}

/** After so many more sightings. */
export function confirmed(confidence: number, sightings: number): number {
  return Math.min(rounded(confidence + sightings * CONFIRMATION_STEP), CONFIDENCE_CAP);
}

/**
 * A refuted lesson takes no merge, so the same correction starts a new lesson beside it.
 */
function takesMerge(lesson: Lesson, draft: LessonDraft): boolean {
  if (lesson.status === "refuted" || lesson.kind !== draft.kind) return false;
  if (lesson.applies_to.section_id !== draft.applies_to.section_id) return false;
  // The key is compared as well as the text because `reword` changes the text and leaves the key.
  return lesson.semantic_key === draft.semantic_key || keySimilarity(lesson.text, draft.text) > MERGE_SIMILARITY;
}

/**
 * The stored lesson keeps its id, text and key; the draft adds a hit, evidence and its run, and
 * its confidence counts if it is higher than one more confirmation gives. An ignored lesson
 * returns to pooled, while a proposed or accepted one stays where it is.
 */
function merged(lesson: Lesson, { signal, run_id, ...draft }: LessonDraft, now: string): Lesson {
  // The lesson holds one signal, that of its first sighting. Evidence that came by another carries
  // its own.
  const added = draft.evidence.map((record) => (signal === lesson.signal ? record : { ...record, signal }));
  // A card that is reopened and turned down again is still one card.
  const card = added[0]?.approval_item_id;
  if (card !== undefined && lesson.evidence.some(({ approval_item_id }) => approval_item_id === card)) return lesson;
  return {
    ...lesson,
    hits: lesson.hits + 1,
    confidence: Math.max(confirmed(lesson.confidence, 1), draft.confidence),
    status: lesson.status === "ignored" ? "pooled" : lesson.status,
    evidence: [...lesson.evidence, ...added].slice(-KEPT_SIGHTINGS),
    runs: [...new Set([...lesson.runs, run_id])].filter(Boolean).slice(-KEPT_SIGHTINGS),
    updated_at: now,
  };
}

/**
 * Three decimals keep floating-point remainders out of stored values and threshold checks: 0.1 +
 * 0.2 gives 0.30000000000000004 and is kept as 0.3.
 */
function rounded(confidence: number): number {
  return Math.round(confidence * 1000) / 1000;
}
