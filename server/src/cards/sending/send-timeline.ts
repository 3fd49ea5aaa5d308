import type { SendProgress } from "@plenvaro/api/routes/cards/lifecycle";
import type { ApprovalItem, EventEnvelope } from "@plenvaro/contracts";
import { membersOf, SEND_STATE_LABELS, sendTimelineText, textOf, type SendState } from "@plenvaro/contracts/cards";
import type { MatterEvent, Work } from "@plenvaro/work";
import { SEND_STATE_EVENT, type SendReport } from "../index.ts";

const WRITER = { kind: "system", id: "send_timeline" } as const;
const STATE_REF = "send_state";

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
  return {
    async onEvent(event) {
      const card = event.subject && options.getApproval(event.subject.id);
      const matter_id = card?.subject.matter_id;
      if (!card || matter_id === undefined) return;
      const send = sendReportOf(event.type === SEND_STATE_EVENT ? event.payload : await options.progressOf(card));
      if (!send) return;
      const work = await options.work();
      if (!work.getMatter(matter_id) || isWritten(work, matter_id, card, send.state)) return;
      work.appendEvent(matter_id, {
        kind: "status",
        text: sendTimelineText(send),
        actor: WRITER,
        approval_item_id: card.id,
        ref: { type: STATE_REF, id: send.state },
      });
    },
  };
}

function sendReportOf(value: unknown): SendReport | undefined {
  const { state, reason, link } = membersOf(value);
  if (typeof state !== "string" || !Object.hasOwn(SEND_STATE_LABELS, state)) return undefined;
  return { state: state as SendState, reason: textOf(reason), link: textOf(link) };
}

/** Reads back no further than the card's birth. */
function isWritten(work: Work, matter_id: string, card: ApprovalItem, state: SendState): boolean {
  const isLine = ({ approval_item_id, ref }: MatterEvent): boolean =>
    approval_item_id === card.id && ref?.type === STATE_REF && ref.id === state;
  for (let before_id: string | undefined; ;) {
    const { timeline, has_more } = work.timelinePage(matter_id, { before_id });
    const [oldest] = timeline;
    if (timeline.some(isLine)) return true;
    if (!oldest || !has_more || oldest.at < card.created_at) return false;
    before_id = oldest.id;
  }
}
