/*
 * Gives failures of the secret store a code from a fixed set, so callers can tell them apart
 * without reading the message.
 */
import { HarnessError } from "@quorvane-ai/kiv-error";

export type SecretStoreErrorCode = "key_missing" | "key_invalid" | "not_found" | "decrypt_failed";

export class SecretStoreError extends HarnessError {
  /**
   * Narrows the type only; a real field could overwrite what the base constructor set.
   */
  declare readonly code: SecretStoreErrorCode;

  constructor(code: SecretStoreErrorCode, message: string) {
    super(message, code);
  }
}
