import { HarnessError } from "@quorvane-ai/kiv-error";
import type { SandboxMode } from "./sandbox-mode.ts";

/** A call asks for another mode in a way that makes no sense. */
export class SandboxEscalationError extends HarnessError {
  declare readonly code: "SANDBOX_ESCALATION_INVALID_ARGUMENT";

  constructor(message: string) {
    super(message, "SANDBOX_ESCALATION_INVALID_ARGUMENT");
  }
}

/** A directory can't be granted, because the sandbox couldn't enforce just that. */
export class SandboxInvalidRootError extends HarnessError {
  declare readonly code: "SANDBOX_INVALID_ROOT";

  constructor(path: string, detail: string, options: ErrorOptions & { readonly subject?: string } = {}) {
    const { subject = "additional writable directory", ...rest } = options;
    super(`Invalid ${subject} ${JSON.stringify(path)}: ${detail}`, "SANDBOX_INVALID_ROOT", rest);
  }
}

/** A command has to be confined, and nothing here can do that. */
export class SandboxUnavailableError extends HarnessError {
  declare readonly code: "SANDBOX_UNAVAILABLE";

  /** `runnerFailure` is what the sandbox runner said when it failed. */
  constructor(mode: SandboxMode, runnerFailure?: string, options?: ErrorOptions) {
    const refusal = `sandbox mode "${mode}" is requested but no sandbox backend is usable on this host; refusing to run the command unconfined.`;
    const remedy =
      "Install bubblewrap or run a Landlock-enforcing kernel (Linux), ensure sandbox-exec is usable (macOS), or ensure the ACL restricted-token runner can start (Windows) — otherwise switch the consumer to danger-full-access.";
    const tail = runnerFailure === undefined ? "" : ` Runner failure: ${runnerFailure}`;
    super(`${refusal} ${remedy}${tail}`, "SANDBOX_UNAVAILABLE", options);
  }
}

/** Preparing the sandbox failed, so the command didn't run. The message names the step and what to do next. */
export class SandboxPreparationError extends HarnessError {
  declare readonly code: "SANDBOX_PREPARATION_FAILED";

  constructor(message: string, options?: ErrorOptions) {
    super(message, "SANDBOX_PREPARATION_FAILED", options);
  }
}
