import { tailOfText } from "@plenvaro/contracts/text";
import type { Clock } from "@plenvaro/core";
import type { ChatStore } from "../chat/chat-store.ts";
import { newId, type Message, type Segment } from "../chat/records.ts";
import { splitBefore } from "./split.ts";
import { ruleSummary, type Summary } from "./summaries.ts";
import { planRaw } from "./tokens.ts";
import { RECENT_TOPICS, recentTopics } from "./topic-list.ts";

/** Summaries by rule add up, fold after fold. */
const MAX_RULE_SUMMARY_CHARS = 2_000;

/** Nothing when no model could do it. */
export type Summarize = (rows: Message[], prior: string | undefined) => Promise<Summary | undefined>;

/** What the model gets of a chat. */
export interface Conversation {
  segment: Segment;
  /** The summary of the topic's start. */
  folded?: string;
  rows: Message[];
}

/** Keeps a chat of any length within a model's window: closed topics become lines, a long open one is folded. */
export class Topics {
  private readonly store: ChatStore;
  private readonly clock: Clock;
  private readonly zone: () => string;

  constructor(store: ChatStore, clock: Clock, zone: () => string) {
    this.store = store;
    this.clock = clock;
    this.zone = zone;
  }

  open(session_id: string): Segment {
    return this.store.segments(session_id, { limit: 1 })[0] ?? this.start(session_id, 1);
  }

  /** Before a message of the person is stored. Gives the topic that it closes, if it closes one. */
  splitFor(session_id: string, text: string): Segment | undefined {
    const { store } = this;
    const [last] = store.messages(session_id, { limit: 1 });
    const now = this.clock.now();
    const offsetMin = Temporal.Instant.from(now).toZonedDateTimeISO(this.zone()).offsetNanoseconds / 60e9;
    if (!splitBefore({ last_at: last?.at, text, now, offsetMin })) return undefined;
    const open = this.open(session_id);
    const { title, summary } = ruleSummary(store.messagesOfSegment(open.id));
    const closed = { ...open, title, summary: open.compact?.summary ?? summary };
    store.putSegment(closed);
    this.start(session_id, closed.n + 1);
    return closed;
  }

  /** Puts a model's summary in the place of the one that the topic got when it was closed. */
  async sumUp(closed: Segment, summarize: Summarize): Promise<void> {
    const { store } = this;
    const summary = await summarize(planRaw(closed, this.unfolded(closed), Infinity).raw, closed.compact?.summary);
    if (!summary || !store.segment(closed.id)) return;
    store.transaction(() => {
      store.putSegment({ ...closed, ...summary });
      const open = this.open(closed.session_id);
      store.putSegment({ ...open, earlier: this.listBefore(open.session_id, open.n) });
    });
  }

  /** The open topic within the budget. What is beyond it is folded for good, unless the turn is stopped meanwhile. */
  async current(session_id: string, budget: number, summarize: Summarize, signal: AbortSignal): Promise<Conversation> {
    const segment = this.open(session_id);
    const prior = segment.compact?.summary;
    const { raw, fold = [] } = planRaw(segment, this.unfolded(segment), budget);
    const upto = fold.at(-1)?.id;
    if (upto === undefined) return { segment, folded: prior, rows: raw };
    const written = await summarize(fold, prior);
    const byRule = [prior, ruleSummary(fold).summary].filter(Boolean).join("\n");
    const summary = written?.summary ?? tailOfText(byRule, MAX_RULE_SUMMARY_CHARS);
    if (!signal.aborted) this.store.putSegment({ ...this.open(session_id), compact: { upto, summary } });
    return { segment, folded: summary, rows: raw };
  }

  /** The chat as it was when this was said, within the budget. */
  upTo(question: Message, budget: number): Conversation {
    const segment = this.store.segment(question.segment_id) ?? this.open(question.session_id);
    const isAfterFold = this.foldPoint(segment) < question.seq;
    const rows = isAfterFold ? this.unfolded(segment) : this.store.messagesOfSegment(question.segment_id);
    const said = rows.filter(({ seq }) => seq <= question.seq);
    const { raw } = planRaw(isAfterFold ? segment : {}, said, budget);
    return { segment, folded: isAfterFold ? segment.compact?.summary : undefined, rows: raw };
  }

  /** From the last folded message on, which `planRaw` leaves out. */
  private unfolded(segment: Segment): Message[] {
    return this.store.messagesOfSegment(segment.id, this.foldPoint(segment));
  }

  private foldPoint({ compact }: Segment): number {
    return (compact && this.store.message(compact.upto)?.seq) ?? 0;
  }

  private start(session_id: string, n: number): Segment {
    const earlier = this.listBefore(session_id, n);
    const segment = { id: newId("fseg"), session_id, n, started_at: this.clock.now(), earlier };
    this.store.putSegment(segment);
    return segment;
  }

  /** Kept with the topic, so that a turn reads no message of the closed ones. */
  private listBefore(session_id: string, n: number): string {
    const closed = this.store.segments(session_id, { limit: RECENT_TOPICS, before: n });
    return recentTopics(
      closed.map((segment) => ({ segment, n: segment.n, rows: this.store.messagesOfSegment(segment.id) })),
    ).text;
  }
}
