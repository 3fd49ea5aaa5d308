/*
 * Wraps a run that an outside back end has already started, so that it can sit in a tree like any
 * other activation. The run's result promise is turned into one that doesn't reject, and the watch
 * closes the activation with whatever it yields. Interrupting and stopping both abort the
 * controller first, and the run itself is disposed of on closing or stopping.
 */
import { errorChain } from "@quorvane-ai/kiv-llm";
import type { CancelCause } from "@quorvane-ai/kiv-session";
import { SubagentError } from "../errors.ts";
import { limitSubagentDiagnostic } from "../external-run.ts";
import type { ExternalRun, SubagentResult } from "../provider.ts";
import { Activation, type Place } from "./activation.ts";
import type { Trees } from "./trees.ts";

export interface StartedRun {
  readonly run: ExternalRun;
  /** Aborts the signal that the provider was given. */
  readonly controller: AbortController;
}

/** A run of an outside back end. It takes no further input. */
export class ExternalActivation extends Activation {
  readonly agent = undefined;
  private readonly run: ExternalRun;
  private readonly controller: AbortController;
  private readonly ended: Promise<SubagentResult>;
  private output: SubagentResult["output"] = [];

  constructor(trees: Trees, { run, controller }: StartedRun, place: Place, releaseSlot: () => void) {
    super(trees, run.id, place, releaseSlot);
    this.run = run;
    this.controller = controller;
    // A rejected run becomes an ordinary result with stop reason "error", so the watch needs no
    // catch for it. Only a fulfilled run sets the output, so a child stopped earlier reports an
    // empty list.
    this.ended = run.result.then(
      (result) => {
        this.output = result.output;
        return result;
      },
      (error: unknown) => ({ output: [], stopReason: "error", diagnostic: limitSubagentDiagnostic(errorChain(error)) }),
    );
  }

  interrupt(cause: CancelCause): void {
    this.controller.abort(cause);
    // The watch shares this teardown, and reports its failure.
    this.dispose().catch(() => undefined);
  }

  /** It is done when its result says so. */
  wake(): void {}

  protected receive(): never {
    throw new SubagentError(`subagent "${this.childId}" does not accept follow-up input`, "NOT_CONTINUABLE");
  }

  protected async watch(): Promise<void> {
    const result = await this.ended;
    await this.close(
      () => this.run.dispose(),
      () => result,
    );
  }

  protected stop(): Promise<void> {
    // If an interrupt has aborted already, this call changes nothing: a signal keeps its first
    // reason.
    this.controller.abort({ kind: "parent" });
    return this.run.dispose();
  }

  protected stoppedResult(): SubagentResult {
    return { output: this.output, stopReason: "aborted" };
  }
}
