/*
 * Holds lessons in memory by id and folds repeats into one record. An input is compared with the
 * held lessons: a match is strengthened under its old id, otherwise a new record starts with the
 * confidence of its strength. Marking later changes the status and scales the confidence. Both
 * paths store the result, and callers get clones, so changing one doesn't reach the map. The
 * policy check stands apart: pooling and marking don't consult it.
 */
import type { Clock } from "@plenvaro/core";
import type { MemorySkillRegistry } from "../registry/skill-registry.ts";
import { SkillError } from "../skill-error.ts";
import {
  CONFIDENCE_CAP,
  CONFIRMATION_STEP,
  IGNORE_DECAY,
  isPolicyHeading,
  isSameLesson,
  type LessonStrength,
  STRENGTH_CONFIDENCE,
} from "./lesson-rules.ts";

export type LessonStatus = "pooled" | "accepted" | "ignored" | "refuted";

export interface LessonInput {
  run_id: string;
  assignment_id: string;
  workspace_id: string;
  skill: string;
  section_id?: string;
  /** What produced it. */
  signal: string;
  strength: LessonStrength;
  text: string;
}

export interface LessonRecord extends LessonInput {
  id: string;
  confidence: number;
  confirmations: number;
  status: LessonStatus;
  created_at: string;
  updated_at: string;
  /** All that observed it. */
  assignments: string[];
  runs: string[];
}

interface LessonPoolDeps {
  registry: Pick<MemorySkillRegistry, "sectionHeading">;
  clock: Clock;
  nextId: () => string;
  /** Every lesson about one of these skills counts as policy. */
  policySkills?: readonly string[];
}

/**
 * All four must be equal for a merge. A lesson without a section matches only an input without
 * one.
 */
const MERGE_MEMBERS = ["workspace_id", "assignment_id", "skill", "section_id"] as const;
const rounded = (confidence: number): number => Math.round(confidence * 1000) / 1000;

/** What agents learn while they work. A lesson that is observed again gains confidence, instead of piling up. */
export class MemoryLessonPool {
  private readonly deps: LessonPoolDeps;
  private readonly lessons = new Map<string, LessonRecord>();

  constructor(deps: LessonPoolDeps) {
    this.deps = deps;
  }

  pool(input: LessonInput): LessonRecord {
    const now = this.deps.clock.now();
    // The earliest pooled match wins, since replacing a map entry keeps its position.
    const same = this.lessons.values().find((lesson) => takesMerge(lesson, input));
    if (same) return this.store(confirmed(same, input, now));
    return this.store({
      ...input,
      id: this.deps.nextId(),
      confidence: STRENGTH_CONFIDENCE[input.strength],
      confirmations: 1,
      status: "pooled",
      created_at: now,
      updated_at: now,
      assignments: [input.assignment_id],
      runs: [input.run_id],
    });
  }

  mark(id: string, status: LessonStatus): LessonRecord {
    const lesson = this.lessons.get(id);
    if (!lesson) throw new SkillError("not_found", `lesson 不存在：${id}`);
    // Factors apply to the current confidence, so ignoring twice takes 0.5 to 0.35 and then to
    // 0.245.
    const kept = { pooled: 1, accepted: 1, ignored: IGNORE_DECAY, refuted: 0 }[status];
    return this.store({
      ...lesson,
      status,
      confidence: rounded(lesson.confidence * kept),
      updated_at: this.deps.clock.now(),
    });
  }

  get(id: string): LessonRecord | undefined {
    return structuredClone(this.lessons.get(id));
  }

  list({ workspace_id, status }: { workspace_id?: string; status?: LessonStatus } = {}): LessonRecord[] {
    // A filter that is left out is compared with the lesson's own value, and so lets it pass.
    const matches = (lesson: LessonRecord): boolean =>
      lesson.workspace_id === (workspace_id ?? lesson.workspace_id) && lesson.status === (status ?? lesson.status);
    return structuredClone([...this.lessons.values()].filter(matches));
  }

  /** `extra` has further policy skills. */
  isPolicyTarget(skill: string, section_id?: string, extra?: ReadonlySet<string>): boolean {
    if (this.deps.policySkills?.includes(skill) || extra?.has(skill)) return true;
    if (section_id === undefined) return false;
    // An unknown section gives an empty heading, which holds no policy keyword.
    return isPolicyHeading(this.deps.registry.sectionHeading(skill, section_id) ?? "");
  }

  private store(lesson: LessonRecord): LessonRecord {
    this.lessons.set(lesson.id, lesson);
    return structuredClone(lesson);
  }
}

/**
 * A refuted lesson takes no more confirmations, so the same text starts a new one.
 */
function takesMerge(lesson: LessonRecord, input: LessonInput): boolean {
  if (lesson.status === "refuted" || MERGE_MEMBERS.some((member) => lesson[member] !== input[member])) return false;
  return isSameLesson(lesson.text, input.text);
}

/**
 * Keeps the first text and strength. From 0.7, confidence goes to 0.85 and then stops at the cap
 * of 0.99. An ignored lesson returns to the pool. A repeated run adds a confirmation but is listed
 * once.
 */
function confirmed(lesson: LessonRecord, { run_id }: LessonInput, now: string): LessonRecord {
  return {
    ...lesson,
    confirmations: lesson.confirmations + 1,
    confidence: Math.min(rounded(lesson.confidence + CONFIRMATION_STEP), CONFIDENCE_CAP),
    status: lesson.status === "ignored" ? "pooled" : lesson.status,
    updated_at: now,
    runs: [...new Set([...lesson.runs, run_id])],
  };
}
