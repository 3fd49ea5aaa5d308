import { HarnessError } from "@quorvane-ai/kiv-error";

export type RoleErrorCode = "invalid_input" | "not_found" | "conflict";

/** A refusal. Nothing has been stored. */
export class RoleError extends HarnessError {
  declare readonly code: RoleErrorCode;

  constructor(code: RoleErrorCode, message: string) {
    super(message, code);
  }
}

/** A role or position document that can't be used. */
export class RoleSchemaError extends RoleError {
  /** Where the document came from: a file, or a label such as "<object>". */
  readonly source: string;
  /** A path such as "scopes[0].max_sensitivity". Empty when the fault is the whole document's. */
  readonly field: string;

  constructor(source: string, field: string, problem: string) {
    super("invalid_input", field === "" ? `${source}: ${problem}` : `${source}: ${field} ${problem}`);
    this.source = source;
    this.field = field;
  }
}
