import {
  type AgentDispatcher,
  type AgentInbox,
  type InboxSplice,
  type InboxState,
  type InboxTarget,
  spliceInbox,
} from "@quorvane-ai/kiv-agent";
import type { MessageId } from "@quorvane-ai/kiv-brand";
import type { UserMessage } from "@quorvane-ai/kiv-llm";
import type { Session, SessionEventDraft } from "@quorvane-ai/kiv-session";

const TARGETS = ["next-step", "next-turn"] as const;

/** The inbox of a live agent. It reads what its session's log makes of it, and writes to that log. */
export class ReactLoopInbox implements AgentInbox {
  private readonly session: Session;
  private readonly readState: () => InboxState;
  private readonly dispatch: AgentDispatcher;

  constructor(session: Session, readState: () => InboxState, dispatch: AgentDispatcher) {
    this.session = session;
    this.readState = readState;
    this.dispatch = dispatch;
  }

  get nextTurn(): readonly UserMessage[] {
    return this.readState().nextTurn;
  }

  get nextStep(): readonly UserMessage[] {
    return this.readState().nextStep;
  }

  get hasPending(): boolean {
    return this.nextTurn.length > 0 || this.nextStep.length > 0;
  }

  append(target: InboxTarget, message: UserMessage): void {
    this.insert(target, this.queue(target).length, message);
  }

  prepend(target: InboxTarget, message: UserMessage): void {
    this.insert(target, 0, message);
  }

  remove(id: MessageId): UserMessage | undefined {
    for (const target of TARGETS) {
      const start = this.queue(target).findIndex((message) => message.id === id);
      if (start < 0) continue;
      const message = this.queue(target)[start];
      this.session.append("agent/inbox/spliced", { target, start, removedCount: 1, inserted: [] });
      return message;
    }
    return undefined;
  }

  /** Takes what a step is to answer: everything that waits for a step, and for a turn's first step also its prompt. */
  claim(isFirstStep: boolean): readonly UserMessage[] {
    const { nextStep, nextTurn } = this.readState();
    const prompt = isFirstStep ? nextTurn.slice(0, 1) : [];
    this.takeFirst({ "next-step": nextStep.length, "next-turn": prompt.length }, "claimed");
    return [...nextStep, ...prompt];
  }

  /** Drops everything that waits. */
  clear(): void {
    const { nextStep, nextTurn } = this.readState();
    this.takeFirst({ "next-step": nextStep.length, "next-turn": nextTurn.length }, "canceled");
  }

  private takeFirst(counts: Record<InboxTarget, number>, outcome: string): void {
    const splices = TARGETS.filter((target) => counts[target] > 0).map((target): SessionEventDraft => ({
      type: "agent/inbox/spliced",
      data: { target, start: 0, removedCount: counts[target], inserted: [], outcome },
    }));
    if (splices.length > 0) this.session.append(splices);
  }

  private insert(target: InboxTarget, start: number, message: UserMessage): void {
    const splice: InboxSplice = { target, start, inserted: [message] };
    // A log that holds a splice which doesn't fit could not be opened again.
    spliceInbox(this.readState(), splice);
    this.session.append("agent/inbox/spliced", splice);
    this.dispatch.emit("agent/inbox/inserted", { message });
  }

  private queue(target: InboxTarget): readonly UserMessage[] {
    return target === "next-turn" ? this.nextTurn : this.nextStep;
  }
}
