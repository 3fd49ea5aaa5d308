import { HarnessError } from "@quorvane-ai/kiv-error";

/** Why the server can't start, in words for whoever started it. It is shown without a trace. */
export class StartError extends HarnessError {
  declare readonly code:
    | "bad_setting"
    | "cannot_listen"
    | "directory_in_use"
    | "directory_unusable"
    | "key_missing"
    | "upgrade_failed"
    | "import_refused"
    | "hosting_failed";

  constructor(code: StartError["code"], message: string, cause?: unknown) {
    super(message, code, cause === undefined ? undefined : { cause });
  }
}
