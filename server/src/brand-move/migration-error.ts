import { HarnessError } from "@quorvane-ai/kiv-error";

/** What is wrong with a brand package or its password, in words for the owner. */
export class BrandMigrationError extends HarnessError {
  declare readonly code: "corrupt" | "not_found" | "invalid_input" | "unsupported_version" | "wrong_password";

  constructor(code: BrandMigrationError["code"], message: string, cause?: unknown) {
    super(message, code, cause === undefined ? undefined : { cause });
  }
}
