import type { SessionId } from "@quorvane-ai/kiv-session";
import { SubagentError } from "../errors.ts";

/** Bounds the number of live children. A lower capacity evicts nobody. */
export class ActivationPool {
  private readonly slots = new Set<object>();

  /** Answers with the slot's release, which may be called any number of times. */
  reserve(capacity: number): () => void {
    if (this.slots.size >= capacity) {
      throw new SubagentError(
        `subagent limit reached (active child limit: ${capacity}); wait for an existing child to finish or complete this work with the current agents`,
        "ACTIVATION_LIMIT_REACHED",
      );
    }
    const slot = {};
    this.slots.add(slot);
    return () => void this.slots.delete(slot);
  }
}

/** Runs the operations on one child one after another. */
export class ChildLock {
  private readonly tails = new Map<SessionId, Promise<unknown>>();

  run<Result>(childId: SessionId, operation: () => Promise<Result>): Promise<Result> {
    const result = (this.tails.get(childId) ?? Promise.resolve()).then(operation);
    const leave = (): void => {
      if (this.tails.get(childId) === tail) this.tails.delete(childId);
    };
    const tail = result.then(leave, leave);
    this.tails.set(childId, tail);
    return result;
  }
}
