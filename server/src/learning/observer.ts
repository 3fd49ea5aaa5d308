import { hash } from "node:crypto";
import type { TriageCorrection } from "@plenvaro/channels/messages";
import { type ApprovalItem, MANDATE_DECIDER } from "@plenvaro/contracts";
import { recordOf } from "@plenvaro/contracts/text";
import type { MemoryDistiller } from "@plenvaro/knowledge";
import {
  type Boundary,
  extractLessons,
  type LessonDraft,
  OPTION_NONE,
  TOOL_FAILURES_MIN,
  withText,
} from "@plenvaro/learning";
import { DEFAULT_SKILL_NAME } from "@plenvaro/skills";
import type { Brand } from "../assembly/brand.ts";
import { actingFor } from "../cards/index.ts";
import type { RunEnd } from "../runs/run-part.ts";
import type { LearningContext } from "./learning-context.ts";

/** Turns what people do to an agent's work into pooled lessons. */
export interface Observer {
  onRunCompleted(end: RunEnd): void;
  /** Returns at once: the cards decided after it must not wait for a model. */
  onCardDecided(card: ApprovalItem): void;
  /** Takes up the decisions that were with the model when the server was killed. */
  resume(): void;
  onTriageCorrected(correction: TriageCorrection): void;
  /** When what is being distilled now is in the pool. */
  settled(): Promise<unknown>;
}

/** An agent made these. Turning down anything else, such as a plan or an invitation, corrects nobody. */
const AGENTS_WORK: ReadonlySet<string> = new Set(["outbound_draft", "staged_change"]);

/** Noted of a card before the listener moves on, until its lessons are in the pool. */
const DISTILLING = "distilling";

export function createObserver({ brand, pool }: LearningContext, distill: MemoryDistiller): Observer {
  const workspace_id = brand.id;
  const common = { workspace_id, applies_to: { skill: DEFAULT_SKILL_NAME } };
  const pending = new Set<Promise<unknown>>();

  async function distilled(lesson: LessonDraft, context: string): Promise<LessonDraft[]> {
    if (lesson.kind === "boundary") return [lesson];
    const verdict = await distill({ workspace_id, candidate: lesson.text, context, source: "card" });
    if (!verdict) return [lesson];
    return verdict.keep ? [withText(lesson, verdict.text)] : [];
  }

  /** The model may word a lesson otherwise the next time, so it is the decision that is counted once. */
  async function poolLessons(lessons: readonly LessonDraft[], card: ApprovalItem): Promise<void> {
    const decided = hash("sha256", JSON.stringify(card.decision));
    const isKnown = (): boolean => pool.store.outcomeOf(workspace_id, card.id) === decided;
    if (isKnown()) return;
    pool.store.noteOutcome(workspace_id, card.id, DISTILLING);
    const kept = await Promise.all(lessons.map((lesson) => distilled(lesson, card.title)));
    if (isKnown()) return;
    pool.store.transaction(() => {
      for (const lesson of kept.flat()) pool.pool(lesson);
      pool.store.noteOutcome(workspace_id, card.id, decided);
    });
  }

  function onCardDecided(card: ApprovalItem): void {
    const { id, decision, proposer, role_id, evidence } = card;
    // A decision that went along with another's repeats that one's reason.
    if (!decision || decision.by === MANDATE_DECIDER || decision.followed) return;
    const boundary = boundaryOf(card);
    if (!boundary && !AGENTS_WORK.has(card.kind)) return;
    const assignment_id = proposer.assignment_id ?? actingFor(brand, decision.by, role_id)?.assignment_id;
    if (assignment_id === undefined) return;
    const decisions = [{ ...decision, approval_item_id: id, boundary }];
    const lessons = extractLessons({
      ...common,
      assignment_id,
      run_id: evidence.run_id ?? "",
      at: decision.at,
      decisions,
    });
    if (lessons.length === 0) return;
    const job = poolLessons(lessons, card)
      .catch((error: unknown) => brand.server.report("lesson_pool_failed", error))
      .finally(() => pending.delete(job));
    pending.add(job);
  }

  return {
    onRunCompleted(end) {
      const { id: run_id, actor, tools } = end.request;
      const { assignment_id } = actor;
      const tool_surface = hash("sha256", tools.allow.toSorted().join(" ")).slice(0, 16);
      pool.retireStaleToolLessons({ workspace_id, assignment_id, tool_surface });
      const seen = { redirects: redirectsOf(end), failed_tools: failedToolsOf(brand, end), tool_surface };
      for (const lesson of extractLessons({ ...common, assignment_id, run_id, at: brand.clock.now(), ...seen })) {
        pool.pool(lesson);
      }
    },

    onCardDecided,

    resume() {
      for (const id of pool.store.subjectsWithOutcome(workspace_id, DISTILLING)) {
        const card = brand.cards.get(id);
        if (card) onCardDecided(card);
      }
    },

    onTriageCorrected({ by, at, sender_domain, to }) {
      const assignment_id = actingFor(brand, by)?.assignment_id;
      if (assignment_id === undefined) return;
      const redirects = [`来自 \`${sender_domain}\` 的邮件归到 \`${to}\``];
      for (const lesson of extractLessons({ ...common, assignment_id, run_id: "", at, redirects })) pool.pool(lesson);
    },

    settled: () => Promise.all(pending),
  };
}

/** What the run's own person said after the brief that started it. A mail's words correct nobody. */
function redirectsOf({ request, turns }: RunEnd): string[] {
  return turns
    .slice(1)
    .filter((turn) => turn.by === "person" && turn.person_id === request.actor.person_id)
    .map(({ text }) => text);
}

/** Only of tools that the run was offered: a model may write anything into a name. */
function failedToolsOf({ events }: Brand, { request, result }: RunEnd): string[] {
  if (result.usage.tool_calls < TOOL_FAILURES_MIN) return [];
  const payloadsOf = (type: string) =>
    events.read({ run_id: request.id, types: [type] }).map(({ payload }) => recordOf(payload));
  const failures = payloadsOf("tool.result").filter(({ status }) => status === "error");
  if (failures.length < TOOL_FAILURES_MIN) return [];
  const tools = new Map(payloadsOf("tool.call").map(({ call_id, tool }) => [call_id, tool]));
  return failures.flatMap(({ call_id }) => request.tools.allow.find((name) => name === tools.get(call_id)) ?? []);
}

function boundaryOf({ kind, title, options = [], decision, payload, subject }: ApprovalItem): Boundary | undefined {
  const chosen = options.find(({ id }) => id === decision?.selected_option_id);
  if (kind !== "policy_change" || !chosen || chosen.id === OPTION_NONE) return undefined;
  const { boundary_id } = recordOf(payload);
  return {
    id: typeof boundary_id === "string" ? boundary_id : subject.object.id,
    question: title,
    answer: chosen.label,
  };
}
