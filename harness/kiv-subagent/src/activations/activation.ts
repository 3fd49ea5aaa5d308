import type { Agent } from "@quorvane-ai/kiv-agent";
import { errorChain, type UserMessage } from "@quorvane-ai/kiv-llm";
import type { CancelCause, SessionId } from "@quorvane-ai/kiv-session";
import { FiberState } from "@quorvane-ai/trellon";
import { SubagentError } from "../errors.ts";
import type { StartRequest, SubagentResult } from "../provider.ts";
import { createSettlementMessage } from "./settlement-message.ts";
import type { Trees } from "./trees.ts";

/** "steer" is for the next step of the open turn, "queue" for the next turn. */
export type Delivery = "steer" | "queue";

/** Where a child stands in its tree. */
export interface Place {
  readonly root: Agent;
  /** From the root down to its creator. */
  readonly ancestors: readonly SessionId[];
  /** The names from the root down to it. Absent when it or one above it has none. */
  readonly path: string | undefined;
  readonly creatorAddress: string;
  readonly delivery: StartRequest["delivery"];
}

/** One live child, from the moment it is built until it is disposed. It holds a slot of the pool all that time. */
export abstract class Activation implements Place {
  readonly childId: SessionId;
  readonly parentId: SessionId;
  readonly root: Agent;
  readonly ancestors: readonly SessionId[];
  readonly path: string | undefined;
  readonly address: string;
  readonly creatorAddress: string;
  readonly delivery: Place["delivery"];
  /** Absent for an external run. */
  abstract readonly agent: Agent | undefined;
  /** The teardown, once it has begun. From then on nothing is admitted. */
  closing: Promise<void> | undefined;
  /** Live, with nothing to do until it is woken. */
  isWaiting = false;
  /** Its parent has heard from it since it last worked. */
  omitClosingText = false;
  protected readonly trees: Trees;
  private readonly releaseSlot: () => void;
  private readonly outcome = Promise.withResolvers<SubagentResult>();
  private accepted = false;

  constructor(trees: Trees, childId: SessionId, place: Place, releaseSlot: () => void) {
    this.trees = trees;
    this.childId = childId;
    this.parentId = place.ancestors.at(-1) ?? place.root.id;
    this.root = place.root;
    this.ancestors = place.ancestors;
    this.path = place.path;
    this.address = place.path ?? childId;
    this.creatorAddress = place.creatorAddress;
    this.delivery = place.delivery;
    this.releaseSlot = releaseSlot;
    trees.resident.set(childId, this);
  }

  get result(): Promise<SubagentResult> {
    return this.outcome.promise;
  }

  abstract interrupt(cause: CancelCause): void;
  /** Has it look again whether it is done. */
  abstract wake(): void;
  /** Puts a message into its inbox, or fails. */
  protected abstract receive(message: UserMessage, delivery: Delivery): void;
  /** Settles when the child is done by itself, and has closed the activation then. */
  protected abstract watch(): Promise<void>;
  /** Ends the child, whatever it is doing. */
  protected abstract stop(): Promise<void>;
  /** What it has come to when it was stopped. */
  protected abstract stoppedResult(): SubagentResult;

  assertOpen(): void {
    if (this.closing) throw new SubagentError(`subagent "${this.childId}" is closing`, "ACTIVATION_CLOSING");
  }

  /** The start has succeeded. Only from here on does anybody hear of the child. */
  accept(): void {
    const { childId, parentId, trees } = this;
    this.accepted = true;
    trees.hooks.emitLifecycle("subagent/started", { parentId, childId }, this.liveParent());
    this.watch().catch((error: unknown) => trees.warn(`subagent "${childId}" teardown failed: ${errorChain(error)}`));
  }

  /** Synchronous, so that no teardown can begin between the check and the inbox. */
  deliver(message: UserMessage, delivery: Delivery): void {
    if (this.closing) {
      const refusal = "subagent activation is being disposed; the message was not accepted";
      throw new SubagentError(refusal, "ACTIVATION_CLOSING");
    }
    try {
      this.receive(message, delivery);
    } finally {
      this.wake();
    }
  }

  /** Ends it before it is done. All calls share one teardown. */
  dispose(): Promise<void> {
    return this.close(
      () => this.stop(),
      () => this.stoppedResult(),
    );
  }

  protected close(teardown: () => Promise<void>, resultOf: () => SubagentResult): Promise<void> {
    // Listeners of the teardown must find it closing already.
    this.closing ??= Promise.resolve()
      .then(teardown)
      .finally(() => this.finish(resultOf()));
    this.wake();
    return this.closing;
  }

  private finish(result: SubagentResult): void {
    const { childId, parentId, trees } = this;
    trees.resident.delete(childId);
    this.releaseSlot();
    this.outcome.resolve(result);
    if (this.accepted) {
      const parent = this.liveParent();
      trees.hooks.emitLifecycle("subagent/finished", { parentId, childId, stopReason: result.stopReason }, parent);
      if (parent !== undefined && this.delivery === "parent") this.notifySettlement(parent, result);
    }
    trees.resident.get(parentId)?.wake();
    trees.announceChange();
  }

  private notifySettlement(parent: Agent, result: SubagentResult): void {
    const { childId, trees } = this;
    const message = createSettlementMessage(childId, this.address, result, !!this.agent, this.omitClosingText);
    try {
      if (trees.isDraining(this.root) || trees.activationOf(parent)?.closing) parent.inject(message);
      else sendWaking(trees, parent, message, parent.status === "idle" ? "queue" : "steer");
    } catch (error) {
      trees.warn(`subagent "${childId}" settlement notice was not delivered to its parent: ${errorChain(error)}`);
    }
  }

  private liveParent(): Agent | undefined {
    const { root, trees } = this;
    const creator = trees.resident.get(this.parentId);
    const parent = this.parentId === root.id ? root : creator?.root === root ? creator.agent : undefined;
    return parent && trees.isLive(parent) && parent.ctx.fiber.state === FiberState.active ? parent : undefined;
  }
}

export function sendWaking(trees: Trees, agent: Agent, message: UserMessage, delivery: Delivery): void {
  const activation = trees.activationOf(agent);
  if (activation !== undefined) activation.deliver(message, delivery);
  else if (delivery === "steer") agent.steer(message);
  else agent.followup(message);
}
