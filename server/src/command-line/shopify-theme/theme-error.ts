import type { ThemeSummary } from "./theme-summary.ts";

export type ShopifyThemeErrorCode =
  | "cli_missing"
  | "timeout"
  | "invalid_input"
  | "cancelled"
  | "bad_output"
  | "verify_needed"
  | "partial_push"
  /** Nobody is signed in, or the store refuses the token. */
  | "needs_login"
  | "not_found"
  | "network"
  | "failed";

export interface ShopifyThemeErrorFacts {
  /** For somebody who looks into it: without secrets. */
  detail?: string;
  /** What installs the missing tool. */
  install_command?: string;
  /** Where the person confirms who they are. */
  verify_url?: string;
  /** The copy that was made and lacks files. */
  pushed?: ThemeSummary;
}

/** Theme work that didn't succeed. The message is shown to people. */
export class ShopifyThemeError extends Error {
  override readonly name = "ShopifyThemeError";
  readonly code: ShopifyThemeErrorCode;
  declare readonly detail?: string;
  declare readonly install_command?: string;
  declare readonly verify_url?: string;
  declare readonly pushed?: ThemeSummary;

  constructor(
    code: ShopifyThemeErrorCode,
    message: string,
    facts: ShopifyThemeErrorFacts = {},
    options?: ErrorOptions,
  ) {
    super(message, options);
    this.code = code;
    Object.assign(this, facts);
  }
}
