/*
 * Writes how a card's send stands as status lines into the timeline of its matter. An event leads
 * to the card and the card to the matter; the state comes from the payload of a send-state event,
 * or from the card's progress for any other event. The timeline is then searched backwards for the
 * same card and state, and a line is added only if none is found. An event without a known card,
 * matter or state is dropped silently.
 */
import type { SendProgress } from "@plenvaro/api/routes/cards/lifecycle";
import type { ApprovalItem, EventEnvelope } from "@plenvaro/contracts";
import {
  executionOutcomeOf,
  membersOf,
  SEND_STATE_LABELS,
  sendTimelineText,
  textOf,
  type SendState,
} from "@plenvaro/contracts/cards";
import type { MatterEvent, Work } from "@plenvaro/work";
import { SEND_STATE_EVENT, type SendReport } from "../index.ts";

const WRITER = { kind: "system", id: "send_timeline" } as const;
/**
 * Together with the card's id and the state, this is the key by which `isWritten` knows a line.
 * With another value, lines already written would no longer be recognised and would be added
 * again.
 */
const STATE_REF = "send_state";
/** Stands in the place of any state that a success on a stand-in has reached. */
const DEMO = { state: "demo", text: "演示：已由替身办理，没有真的离开这台服务器" };

export interface SendTimeline {
  onEvent(event: EventEnvelope): Promise<void>;
}

interface SendTimelineOptions {
  getApproval(id: string): ApprovalItem | undefined;
  progressOf(card: ApprovalItem): Promise<SendProgress | undefined>;
  work(): Promise<Work>;
}

/** One line for each card and state. The timeline itself says which were written, so a replayed event adds none. */
export function createSendTimeline(options: SendTimelineOptions): SendTimeline {
  async function lineOf(event: EventEnvelope, card: ApprovalItem): Promise<typeof DEMO | undefined> {
    const send = sendReportOf(event.type === SEND_STATE_EVENT ? event.payload : await options.progressOf(card));
    return send && { state: send.state, text: sendTimelineText(send) };
  }

  return {
    async onEvent(event) {
      const card = event.subject && options.getApproval(event.subject.id);
      const matter_id = card?.subject.matter_id;
      if (!card || matter_id === undefined) return;
      const line = executionOutcomeOf(card)?.outcome === "demo" ? DEMO : await lineOf(event, card);
      if (!line) return;
      const work = await options.work();
      // Nothing is awaited between this check and the append, so two events handled at the same
      // time can't both find the line missing.
      if (!work.getMatter(matter_id) || isWritten(work, matter_id, card, line.state)) return;
      work.appendEvent(matter_id, {
        kind: "status",
        text: line.text,
        actor: WRITER,
        approval_item_id: card.id,
        ref: { type: STATE_REF, id: line.state },
      });
    },
  };
}

function sendReportOf(value: unknown): SendReport | undefined {
  const { state, reason, link } = membersOf(value);
  // Looks at own keys only, so an inherited name such as "toString" doesn't pass for a state.
  if (typeof state !== "string" || !Object.hasOwn(SEND_STATE_LABELS, state)) return undefined;
  return { state: state as SendState, reason: textOf(reason), link: textOf(link) };
}

/** Reads back no further than the card's birth. */
function isWritten(work: Work, matter_id: string, card: ApprovalItem, state: string): boolean {
  const isLine = ({ approval_item_id, ref }: MatterEvent): boolean =>
    approval_item_id === card.id && ref?.type === STATE_REF && ref.id === state;
  // Each round asks for the page before the oldest entry seen so far. A page is searched before
  // its age is checked, so a line that shares a page with entries older than the card is still
  // found.
  for (let before_id: string | undefined; ;) {
    const { timeline, has_more } = work.timelinePage(matter_id, { before_id });
    const [oldest] = timeline;
    if (timeline.some(isLine)) return true;
    if (!oldest || !has_more || oldest.at < card.created_at) return false;
    before_id = oldest.id;
  }
}
