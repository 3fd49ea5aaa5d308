import { AsyncLocalStorage } from "node:async_hooks";
import { HarnessError } from "@quorvane-ai/kiv-error";
import { isPromiseLike } from "@quorvane-ai/kiv-util-values";
import type { Agent } from "./agent.ts";

/** One operation that runs on behalf of an agent. */
interface InitiatorRun {
  readonly parent: InitiatorRun | undefined;
}

interface Flow {
  readonly initiator: Agent | undefined;
  /** Stays known where the initiator is cleared: it says what this flow is part of. */
  readonly run: InitiatorRun | undefined;
}

/** Knows on whose behalf asynchronous work runs, through all its awaits. */
export class Initiators {
  private readonly flow = new AsyncLocalStorage<Flow>();
  private readonly active = new Set<InitiatorRun>();
  private isClosed = false;
  private drained: PromiseWithResolvers<void> | undefined;
  private disposal: Promise<void> | undefined;

  /** The agent on whose behalf the caller runs. */
  current(): Agent | undefined {
    return this.flow.getStore()?.initiator;
  }

  runWithInitiator<Result>(agent: Agent, operation: () => Result): Result {
    this.assertOpen();
    const run: InitiatorRun = { parent: this.flow.getStore()?.run };
    this.active.add(run);
    let result: Result;
    try {
      result = this.flow.run({ initiator: agent, run }, operation);
    } catch (error) {
      this.release(run);
      throw error;
    }
    const release = (): void => this.release(run);
    // A foreign promise may fail to take the callbacks: then the run ends as well.
    if (isPromiseLike(result)) Promise.resolve(result).then(release, release);
    else release();
    return result;
  }

  runWithoutInitiator<Result>(operation: () => Result): Result {
    this.assertOpen();
    return this.flow.run({ initiator: undefined, run: this.flow.getStore()?.run }, operation);
  }

  /** From now on nothing begins on behalf of an agent. What runs already goes on. */
  close(): void {
    this.isClosed = true;
  }

  /** Settles when everything that runs on behalf of an agent has ended, except what the caller is part of. */
  dispose(): Promise<void> {
    return (this.disposal ??= this.drain());
  }

  private async drain(): Promise<void> {
    this.close();
    for (let run = this.flow.getStore()?.run; run !== undefined; run = run.parent) this.release(run);
    if (this.active.size > 0) {
      this.drained = Promise.withResolvers();
      await this.drained.promise;
    }
    this.flow.disable();
  }

  private release(run: InitiatorRun): void {
    if (this.active.delete(run) && this.active.size === 0) this.drained?.resolve();
  }

  private assertOpen(): void {
    if (!this.isClosed) return;
    throw new HarnessError("the agent registry is shutting down: no agent can begin anything", "INITIATORS_DISPOSED");
  }
}
