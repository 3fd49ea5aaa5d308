import type { Agent, AgentHandle } from "@quorvane-ai/kiv-agent";
import { errorChain, type UserMessage } from "@quorvane-ai/kiv-llm";
import type { CancelCause, SessionEvent } from "@quorvane-ai/kiv-session";
import type { ToolFilter } from "@quorvane-ai/kiv-tools";
import { captureLocalResult, type Epoch } from "../child/result.ts";
import type { StructuredCapture } from "../child/structured-result.ts";
import { SubagentError } from "../errors.ts";
import type { SubagentResult } from "../provider.ts";
import { Activation, type Delivery, type Place } from "./activation.ts";
import type { Trees } from "./trees.ts";

export interface LocalChild {
  readonly agent: Agent;
  /** Settles when the agent is published, which is after the activation is there. */
  readonly handle: Promise<AgentHandle>;
  readonly toolFilter: ToolFilter | undefined;
}

/** A child agent of this harness. It settles when it has nothing left to do, and can be restored from its log. */
export class LocalActivation extends Activation implements Epoch {
  readonly agent: Agent;
  readonly toolFilter: ToolFilter | undefined;
  readonly outputStart: number;
  failureAt: number | undefined;
  structured: StructuredCapture | undefined;
  private readonly handle: Promise<AgentHandle>;
  private wasInterrupted = false;
  /** Replaced by every wake. */
  private poke = Promise.withResolvers<void>();

  constructor(trees: Trees, { agent, handle, toolFilter }: LocalChild, place: Place, releaseSlot: () => void) {
    super(trees, agent.id, place, releaseSlot);
    this.agent = agent;
    this.handle = handle;
    this.toolFilter = toolFilter;
    this.outputStart = agent.session.seq;
    agent.ctx.on("session/event", (_, event) => this.observe(event));
    agent.ctx.on("agent/status", () => this.wake());
    agent.ctx.on("agent/error", () => {
      this.failureAt = agent.session.seq;
      this.wake();
    });
  }

  interrupt(cause: CancelCause): void {
    this.agent.cancel(cause, { keepInbox: true });
  }

  wake(): void {
    this.isWaiting = false;
    this.poke.resolve();
    this.poke = Promise.withResolvers();
  }

  protected receive(message: UserMessage, delivery: Delivery): void {
    if (this.structured?.acceptsInput === false) {
      const refusal = "subagent is submitting or has submitted its structured result; the message was not accepted";
      throw new SubagentError(refusal, "INPUT_CLOSED");
    }
    if (delivery === "steer") this.agent.steer(message);
    else this.agent.followup(message);
  }

  protected async watch(): Promise<void> {
    while (!this.closing) {
      const { poke } = this;
      await this.agent.whenIdle();
      if (this.settlementState(poke) === "ready") await this.flushFinalState();
      // A message may have come during the flush. Nothing must come between this look and the closing.
      const state = this.settlementState(poke);
      if (state === "ready") return this.settle();
      if (state === "wait") {
        this.isWaiting = true;
        this.trees.announceChange();
        await poke.promise;
      }
    }
  }

  /** Its descendants go first, so that their notices are on record in its log. */
  protected async stop(): Promise<void> {
    try {
      if (this.agent.status === "running") this.interrupt({ kind: "parent" });
      await this.trees.disposeRoots(this.trees.descendantsOf(this.childId), "descendant(s)");
    } finally {
      await this.release();
    }
  }

  protected stoppedResult(): SubagentResult {
    return { output: captureLocalResult(this).output, stopReason: "aborted" };
  }

  private observe(event: SessionEvent): void {
    // It has worked on since its message, or was told something new: its closing text is news again.
    if (event.type === "tool/call" || event.type === "user/message") this.omitClosingText = false;
    if (event.type !== "turn/end") return;
    this.wasInterrupted = event.data.reason.kind === "aborted";
    if (this.failureAt !== undefined && event.seq >= this.failureAt) this.failureAt = undefined;
  }

  private settlementState(poke: PromiseWithResolvers<void>): "closed" | "retry" | "wait" | "ready" {
    if (this.closing) return "closed";
    if (poke !== this.poke || this.agent.status === "running") return "retry";
    if (this.failureAt !== undefined || this.structured?.acceptsInput === false) return "ready";
    // Only an interruption leaves input behind that somebody may come back to. Mere context would wait for ever.
    if (this.wasInterrupted) return this.agent.inbox.hasPending ? "wait" : "ready";
    // What its own children report is part of its work, and would reach nobody once it is gone.
    const awaitsChild = this.trees
      .descendantsOf(this.childId)
      .some(({ parentId, delivery }) => parentId === this.childId && delivery === "parent");
    return awaitsChild ? "wait" : "ready";
  }

  private async flushFinalState(): Promise<void> {
    const { childId, trees } = this;
    try {
      await trees.ctx.sessions.flush(this.agent.session);
    } catch (error) {
      trees.warn(
        `subagent "${childId}" best-effort final session flush failed; the persisted state may be unavailable or stale on resume: ${errorChain(error)}`,
      );
    }
  }

  private settle(): Promise<void> {
    const result = captureLocalResult(this);
    return this.close(
      () => this.release(),
      () => result,
    );
  }

  private async release(): Promise<void> {
    // An agent whose creation failed is gone already, and the start reports why.
    const handle = await this.handle.catch(() => undefined);
    await handle?.dispose();
  }
}
