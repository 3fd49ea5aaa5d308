import type { RunRequest } from "@plenvaro/contracts/runs";
import type { MatterEvent, Work } from "@plenvaro/work";
import { HELD_SEND_ACTOR_ID } from "../request/matter-history.ts";
import type { MatterNotes } from "./ports.ts";
import { isSystemContinuationIn, ownTextsOf } from "./reading/turns.ts";

const GATE_ACTOR = "direct_ask";
const FINDINGS = "direct_ask_findings";
/** Findings that lie further back are put to the person again. */
const ENTRIES_READ = 200;

/** The notes are lines of the matter's timeline, so a confirmation outlasts a restart and no text can forge one. */
export function createMatterNotes(work: Pick<Work, "appendEvent" | "timelinePage">): MatterNotes {
  return {
    write(matter_id, text) {
      work.appendEvent(matter_id, { kind: "status", text, actor: { kind: "system", id: HELD_SEND_ACTOR_ID } });
    },

    showFindings({ id: run_id, matter_id }, { card_id, text, digest }) {
      if (matter_id === undefined) return;
      const about = { run_id, approval_item_id: card_id, ref: { type: FINDINGS, id: digest } };
      work.appendEvent(matter_id, { kind: "status", text, actor: { kind: "system", id: GATE_ACTOR }, ...about });
    },

    hasAnswered(request, digest) {
      const timeline = newestEntries(work, request);
      const isOwn = (entry: MatterEvent): boolean => isOwnMessage(request, entry);
      const before = timeline.slice(0, Math.max(0, timeline.findLastIndex(isOwn)));
      const sinceTheirLast = before.slice(before.findLastIndex(isOwn) + 1);
      return sinceTheirLast.some(({ ref }) => ref?.type === FINDINGS && ref.id === digest);
    },
  };
}

/**
 * Whether the matter has had no message since the person's newest turn: none that is queued, none from outside, and no
 * answer that they hadn't seen yet, whose offer their "好" would seem to accept.
 */
export function isLastWord(work: Pick<Work, "timelinePage">, request: RunRequest): boolean {
  const kinds = isSystemContinuationIn(request) ? ["human_message"] : ["human_message", "agent_message"];
  const last = newestEntries(work, request).findLast(({ kind }) => kinds.includes(kind));
  return last !== undefined && isOwnMessage(request, last) && last.text.trim() === ownTextsOf(request).at(-1);
}

function newestEntries(work: Pick<Work, "timelinePage">, { matter_id }: RunRequest): MatterEvent[] {
  return matter_id === undefined ? [] : work.timelinePage(matter_id, { limit: ENTRIES_READ }).timeline;
}

function isOwnMessage(request: RunRequest, { kind, actor }: MatterEvent): boolean {
  return kind === "human_message" && actor.kind === "person" && actor.id === request.actor.person_id;
}
