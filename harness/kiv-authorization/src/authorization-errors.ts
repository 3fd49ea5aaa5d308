import { HarnessError } from "@quorvane-ai/kiv-error";

export class AuthorizationError extends HarnessError {
  declare readonly code: "DUPLICATE_FLOW" | "UNKNOWN_FLOW" | "UNKNOWN_METHOD" | "ATTEMPT_RUNNING";

  constructor(message: string, code: AuthorizationError["code"]) {
    super(message, code);
  }
}

/** The person doesn't want to sign in. */
export class AuthorizationDeclinedError extends HarnessError {
  declare readonly code: "AUTHORIZATION_DECLINED";

  constructor(message = "the sign-in was declined") {
    super(message, "AUTHORIZATION_DECLINED");
  }
}
