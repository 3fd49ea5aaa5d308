/*
 * Carries a refusal of a content pack as an error with a fixed reason for code to branch on and an
 * optional detail for people.
 */
import { HarnessError } from "@quorvane-ai/kiv-error";

export type ContentPackReason =
  | "fetch_failed"
  | "bad_hash"
  | "bad_path"
  | "missing_file"
  | "no_keys"
  | "bad_signature"
  | "bad_manifest"
  | "wrong_channel"
  | "stale_serial"
  | "app_version";

export class ContentPackError extends HarnessError {
  /**
   * `declare` narrows the type and emits no field, which could otherwise overwrite what the base
   * constructor set.
   */
  declare readonly code: ContentPackReason;
  readonly reason: ContentPackReason;
  /** The place, then "：" and the cause. */
  readonly detail: string | undefined;

  constructor(reason: ContentPackReason, detail?: string) {
    super(detail === undefined ? reason : `${reason}：${detail}`, reason);
    this.reason = reason;
    this.detail = detail;
  }
}
