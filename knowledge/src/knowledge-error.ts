import { HarnessError } from "@quorvane-ai/kiv-error";

export type KnowledgeErrorCode = "invalid_input" | "not_found" | "conflict";

export class KnowledgeError extends HarnessError {
  declare readonly code: KnowledgeErrorCode;

  constructor(code: KnowledgeErrorCode, message: string) {
    super(message, code);
  }
}
