/*
 * Judges whether mail in the spam folder is really business. Cheap word rules look at sender,
 * subject and snippet first, and a model's triage verdict can then be mapped to the same two
 * kinds, customer or creator. A small in-memory ledger keeps the judgements by key along with the
 * time of the last run.
 */
import { normalizeMailAddress } from "@plenvaro/contracts/mail";
import { isDeskRoute, type MessageKind } from "../messages/kinds.ts";
import type { TriageVerdict } from "../messages/message.ts";
import { TRIAGE_CONFIDENCE_FLOOR } from "../messages/triage/model-verdict.ts";
import { CREATOR_WORDS, CUSTOMER_WORDS, JUNK_WORDS, NOREPLY_SENDER } from "./spam-words.ts";

export interface SpamSummary {
  gmail_id: string;
  thread_id?: string;
  /** As written, perhaps with a name. */
  from: string;
  subject: string;
  snippet?: string;
  at?: string;
}

export type RescueKind = "customer" | "creator";

export interface SpamRuleVerdict {
  /** Only an "uncertain" mail is fetched whole and shown to the model. */
  verdict: "likely" | "uncertain" | "no";
  reason: string;
  kind?: RescueKind;
}

const CREATOR_KINDS: readonly MessageKind[] = ["creator_reply", "partnership"];
const CUSTOMER_KINDS: readonly MessageKind[] = ["customer_question", "after_sales", "inquiry"];

/** Whether a mail that was filed as spam looks like business. `known_sender` has exchanged mail with the mailbox. */
export function spamRuleVerdict(
  { from, subject, snippet = "" }: Pick<SpamSummary, "from" | "subject" | "snippet">,
  { known_sender }: { known_sender: boolean },
): SpamRuleVerdict {
  // Tried on the bare address and on the sender as written, and before the known-sender rule, so
  // earlier contact doesn't rescue automatic mail.
  if (NOREPLY_SENDER.test(`<${normalizeMailAddress(from)}`) || NOREPLY_SENDER.test(from)) {
    return { verdict: "no", reason: "机器发的（noreply / 通知类发件人）" };
  }
  const text = `${subject}\n${snippet}`;
  const kind = kindOfWords(text);
  const isJunk = JUNK_WORDS.test(text);
  // Past contact rules out a "no" from here on. "Your order" from a known sender is "likely", from
  // a stranger only "uncertain"; a junk word lowers these to "uncertain" and "no".
  if (known_sender) {
    return isJunk
      ? { verdict: "uncertain", reason: "发件人和这只邮箱有过往来，但内容像垃圾话", ...(kind && { kind }) }
      : { verdict: "likely", reason: "发件人和这只邮箱有过往来", kind: kind ?? "customer" };
  }
  if (!kind) return { verdict: "no", reason: "没有生意上的字眼" };
  if (isJunk) return { verdict: "no", reason: "有生意字眼，但更像垃圾话" };
  return { verdict: "uncertain", reason: kind === "creator" ? "主题像红人合作" : "主题像客户来信", kind };
}

function kindOfWords(text: string): RescueKind | undefined {
  // Creator words win when both kinds occur, as in "creator asks about an order".
  if (CREATOR_WORDS.test(text)) return "creator";
  return CUSTOMER_WORDS.test(text) ? "customer" : undefined;
}

export function spamKindOfTriage({
  confidence,
  labels,
  kind,
  route,
}: Pick<TriageVerdict, "confidence" | "labels" | "kind" | "route">): RescueKind | undefined {
  // Low confidence or a suspicious label ends it, whatever the kind or route says.
  if (confidence < TRIAGE_CONFIDENCE_FLOOR || labels.includes("suspicious")) return undefined;
  // The message kind goes before the route, which decides only when the kind is in neither list.
  if (kind && CREATOR_KINDS.includes(kind)) return "creator";
  if (kind && CUSTOMER_KINDS.includes(kind)) return "customer";
  if (!isDeskRoute(route)) return undefined;
  return route === "kol" ? "creator" : "customer";
}

/** What has been judged, and when the scan last ran. */
export class MemorySpamScanLedger<Row extends { at: string } = { at: string }> {
  protected readonly rows = new Map<string, Row>();
  private last: string | undefined;

  get(key: string): Row | undefined {
    return this.rows.get(key);
  }

  set(key: string, row: Row): void {
    this.rows.set(key, row);
  }

  lastRun(): string | undefined {
    return this.last;
  }

  setLastRun(at: string): void {
    this.last = at;
  }

  prune(before: string): void {
    // Compared as times, not as text. A row whose date can't be parsed stays, because comparisons
    // with NaN are false.
    for (const [key, { at }] of this.rows) if (Date.parse(at) < Date.parse(before)) this.rows.delete(key);
  }
}
