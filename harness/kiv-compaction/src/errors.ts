import { HarnessError } from "@quorvane-ai/kiv-error";

/** Where a manual compaction failed. The surface is as it was, except perhaps after "commit". */
export type ManualCompactionStage = "busy" | "summary" | "changed" | "commit";

export class ManualCompactionError extends HarnessError {
  readonly stage: ManualCompactionStage;

  constructor(stage: ManualCompactionStage, message: string, options?: ErrorOptions) {
    super(message, "MANUAL_COMPACTION_FAILED", options);
    this.stage = stage;
  }
}

/** The span that was being compacted changed meanwhile: its summary would stand for something else. */
export class SurfaceChangedError extends HarnessError {
  constructor(message: string, options?: ErrorOptions) {
    super(message, "SURFACE_CHANGED", options);
  }
}
