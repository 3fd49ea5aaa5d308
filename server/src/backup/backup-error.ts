import { HarnessError } from "@quorvane-ai/kiv-error";

/** Why a package can't be written or taken in, in words for the owner. */
export class BackupError extends HarnessError {
  declare readonly code: "export_failed" | "no_space" | "bad_package" | "directory_not_empty" | "import_failed";

  constructor(code: BackupError["code"], message: string, cause?: unknown) {
    super(message, code, cause === undefined ? undefined : { cause });
  }
}
