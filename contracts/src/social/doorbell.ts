import { DAY_MS, MINUTE_MS } from "../durations.ts";
import { textsOf } from "../text/lenient.ts";

// The doorbell is a mailbox for the platforms' notification mails. By them the server learns of new activity.

export const DOORBELL_WS_PROTOCOL_VERSION = 1;
export const DOORBELL_HEARTBEAT_MS = 15_000;
/** The life of a mail provider's confirmation of the forwarding. */
export const DOORBELL_CONFIRMATION_TTL_MS = 15 * MINUTE_MS;
/** The life of a signal of new activity. */
export const DOORBELL_SIGNAL_TTL_MS = 7 * DAY_MS;

/** Those for which the set-up of the forwarding is guided. */
export const DOORBELL_MAIL_PROVIDERS = ["gmail", "outlook", "qq", "163"] as const;
export type DoorbellMailProvider = (typeof DOORBELL_MAIL_PROVIDERS)[number];

/** An address of its own in the cloud, or the brand's work mailbox. */
export const DOORBELL_MAILBOX_MODES = ["cloud_dedicated", "local_work_mail"] as const;
export type DoorbellMailboxMode = (typeof DOORBELL_MAILBOX_MODES)[number];

/** The sender domains in what a person typed or pasted, a mail filter such as "from:(a.com OR b.com)" too. */
export function normalizeDoorbellDomains(raw: unknown): string[] {
  const domains = textsOf(raw)
    .flatMap((entry) => entry.toLowerCase().split(/[\s,;()，；（）、]+/))
    .map((piece) => piece.replace(/^(?:from:)?@?/, ""));
  return [...new Set(domains)].filter((domain) => domain !== "" && domain !== "or");
}
