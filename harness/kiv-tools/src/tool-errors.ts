import { HarnessError } from "@quorvane-ai/kiv-error";

/** What a failure tells people and models. The failure of a refused connection, for one, can come without a message. */
export function toolErrorMessage(error: unknown): string {
  if (error instanceof Error) return error.message || error.name;
  try {
    return String(error);
  } catch {
    // Anything can be thrown. An object without a prototype, for one, can't be made a text.
    return "something was thrown that is no error and has no text";
  }
}

/** A call's arguments can't be used. For a tool: throw it for what the schema can't refuse. */
export class ToolArgsError extends HarnessError {
  declare readonly code: "INVALID_ARGS";
  readonly violations: readonly string[];

  constructor(violations: readonly string[]) {
    super(`invalid arguments: ${violations.join("; ")}`, "INVALID_ARGS");
    this.violations = violations;
  }
}

export class JsonSchemaError extends HarnessError {
  declare readonly code: "UNSUPPORTED_SCHEMA";
  readonly violations: readonly string[];

  constructor(violations: readonly string[]) {
    super(`unsupported JSON schema: ${violations.join("; ")}`, "UNSUPPORTED_SCHEMA");
    this.violations = violations;
  }
}

/** It can't be told whether an agent has a tool. */
export class ToolActivationError extends HarnessError {
  declare readonly code: "TOOL_ACTIVATION_FAILED";

  constructor(name: string, cause: unknown) {
    super(`cannot resolve availability of tool "${name}"`, "TOOL_ACTIVATION_FAILED", { cause });
  }
}

export class ToolNotFoundError extends HarnessError {
  declare readonly code: "UNKNOWN_TOOL";

  /** `reachableFrom` tells how to get at a tool that is there but can't be called directly. */
  constructor(name: string, reachableFrom?: string) {
    super(`unknown tool "${name}"${reachableFrom === undefined ? "" : `: ${reachableFrom}`}`, "UNKNOWN_TOOL");
  }
}

/** A tool lacks something that it needs around it, such as a model that sees images. */
export class ToolContextUnavailableError extends HarnessError {
  declare readonly code: "TOOL_CONTEXT_UNAVAILABLE";

  constructor(message: string, options?: ErrorOptions) {
    super(message, "TOOL_CONTEXT_UNAVAILABLE", options);
  }
}

/** A tool's body has done its work, but answered with something else than it had declared. */
export class ToolOutputError extends HarnessError {
  declare readonly code: "INVALID_TOOL_OUTPUT";
  readonly violations: readonly string[];

  constructor(name: string, violations: readonly string[]) {
    super(`tool "${name}" returned invalid output: ${violations.join("; ")}`, "INVALID_TOOL_OUTPUT");
    this.violations = violations;
  }
}

/** Nothing says how tools are to be presented to the model. */
export class ToolExecutorUnavailableError extends HarnessError {
  declare readonly code: "TOOL_EXECUTOR_UNAVAILABLE";

  constructor() {
    super("no tool executor is available in this scope: load one, or set it again", "TOOL_EXECUTOR_UNAVAILABLE");
  }
}

/** A tool has done its work, but can't show what came out. */
export class ToolProjectionError extends HarnessError {
  declare readonly code: "TOOL_PROJECTION_FAILED";

  constructor(name: string, projector: string, cause: unknown) {
    super(`tool "${name}" output.${projector} failed: ${toolErrorMessage(cause)}`, "TOOL_PROJECTION_FAILED", { cause });
  }
}

/** A call was not allowed, so its tool didn't run. */
export class ToolRefusedError extends HarnessError {
  constructor(reason: string, { name, code }: { readonly name?: string | undefined; readonly code: string }) {
    super(reason, code);
    if (name !== undefined) this.name = name;
  }
}
