import { HarnessError } from "@quorvane-ai/kiv-error";

export type SecretaryErrorCode = "invalid_input" | "not_found" | "forbidden";

/** Its message is shown to people, and its code is that of the API. */
export class SecretaryError extends HarnessError {
  declare readonly code: SecretaryErrorCode;

  constructor(code: SecretaryErrorCode, message: string) {
    super(message, code);
  }
}

export function notFound(what: string, id: string): SecretaryError {
  return new SecretaryError("not_found", `${what}不存在：${id}`);
}
