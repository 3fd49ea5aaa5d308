import { isJsonObject } from "@quorvane-ai/kiv-util-values";
import type { StoredEvent } from "./codec.ts";
import { SessionFormatError } from "./format-error.ts";
import { count } from "./value-checks.ts";

/**
 * Checks the mark that an upload leaves in a log: up to `throughSeq` the log was accepted. Returns the session that the
 * mark names, or nothing for another type of event and for marks that speak of the log in another format version.
 */
export function validateDeliveryAccepted(
  event: Pick<StoredEvent, "type" | "seq"> & { readonly data: unknown },
  version: number,
): string | undefined {
  if (event.type !== "session-log-quorvane/delivery-accepted") return undefined;
  const { data } = event;
  if (!isJsonObject(data)) throw new SessionFormatError("delivery-accepted data must be an object");
  const { sessionFormatVersion = 0, sessionId } = data;
  if (count(sessionFormatVersion, "delivery sessionFormatVersion") !== version) return undefined;
  if (count(data.throughSeq, "delivery throughSeq") >= event.seq) {
    throw new SessionFormatError("delivery throughSeq must precede its marker");
  }
  if (typeof sessionId !== "string" || sessionId === "") {
    throw new SessionFormatError("delivery requires a nonempty Session id");
  }
  return sessionId;
}
