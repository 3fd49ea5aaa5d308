/*
 * Scans the spam folder of each connected Gmail account and raises a card for mail that looks
 * real. Rules judge a mail first, and the model is asked only where they are uncertain. A JSON
 * ledger holds the time of the last scan and the mails already judged, so repeated calls stay
 * cheap and a mail is not judged on every scan. Once a person has settled the card, its decision
 * is read back from the card and passed to decide, which moves the mail or leaves it.
 */
import {
  fetchMessage,
  GMAIL_ACTIONS,
  listMessages,
  spamKindOfTriage,
  spamRuleVerdict,
  type GmailMessage,
  type GmailRun,
  type RescueKind,
} from "@plenvaro/channels/gmail";
import { parseMail } from "@plenvaro/channels/email";
import { DESK_ROUTES, mailMediaOf, modelVerdict } from "@plenvaro/channels/messages";
import type { ApprovalItem } from "@plenvaro/contracts";
import { DAY_MS, HOUR_MS } from "@plenvaro/contracts/durations";
import { recordOf, singleSpaced, timeOf } from "@plenvaro/contracts/lenient";
import { normalizeMailAddress } from "@plenvaro/contracts/mail";
import { cutCharacters } from "@plenvaro/contracts/text";
import type { JsonFileForm } from "@plenvaro/core";
import { z } from "zod";
import { GMAIL_SPAM_CARD } from "../card-forms.ts";
import { cardFor, wasApproved } from "../cards.ts";
import type { InboxContext } from "../context.ts";
import { SPAM_SCAN_FILE } from "../files.ts";
import { triageModelOf } from "../sorting/prompts.ts";

/**
 * The least time between two scans. After a scan at 08:00, a call at 13:59 returns at once and one
 * at 14:00 scans again.
 */
const SCAN_EVERY_MS = 6 * HOUR_MS;
/** Gmail empties its spam after 30 days. */
const REMEMBERED_MS = 35 * DAY_MS;
/**
 * Counted over a whole scan, not for each account. With 12 uncertain mails, the first ten go to
 * the model and the other two are left for a later scan.
 */
const MOST_MODEL_CALLS = 10;
const OPTIONS = [
  { id: "rescue", label: "是真的，挪回收件箱" },
  { id: "not_real", label: "是垃圾邮件" },
];

/**
 * Rows are keyed by account and Gmail id, and hold when the mail was judged. Rows that don't fit
 * the shape are read as none, so the scan goes on and judges those mails anew.
 */
const Ledger = z.object({
  rows: z.record(z.string(), z.object({ at: z.string() })).catch({}),
  last: z.string().optional(),
});
const LEDGER_FORM: JsonFileForm<z.infer<typeof Ledger>> = {
  initial: { rows: {} },
  parse: (json) => Ledger.parse(json),
};

export interface SpamDecision {
  account: string;
  gmail_id: string;
  choice: string;
}

/**
 * Gives undefined for a card of another kind, for a payload without both ids, and for a card that
 * is neither rejected nor approved with one of the options. A rejected card counts as "not_real",
 * whatever was picked on it.
 */
export function gmailSpamDecisionOf(card: ApprovalItem): SpamDecision | undefined {
  const { account, gmail_id } = recordOf(card.payload);
  if (card.kind !== GMAIL_SPAM_CARD || typeof account !== "string" || typeof gmail_id !== "string") return undefined;
  if (card.state === "rejected") return { account, gmail_id, choice: "not_real" };
  // The edited payload is looked at only when the decision itself names no option.
  const picked = card.decision?.selected_option_id ?? recordOf(card.decision?.edited_payload).selected_option_id;
  // The pick must match an entry of OPTIONS, so no other text can come through as a choice.
  const option = wasApproved(card) ? OPTIONS.find(({ id }) => id === picked) : undefined;
  return option && { account, gmail_id, choice: option.id };
}

/** Looks through Gmail's spam for mail of customers and creators. Only a person's decision moves one. */
export function createSpamScan({ brand, store, slots, model }: InboxContext) {
  // Looked up anew for every scan and decision, so neither works from an old list of accounts.
  // Without the slot the map is empty: a scan ends at once and a decision moves nothing.
  const runsOf = () => slots.gmailRuns?.(brand) ?? new Map<string, GmailRun>();

  // Downloads the raw mail, decodes it from base64url and parses it to get the text for the model.
  // The model is given no headers and is told of no attachments, whatever the mail has.
  async function kindByModel(run: GmailRun, { id, sender, subject }: GmailMessage): Promise<RescueKind | undefined> {
    const at = brand.clock.now();
    const bytes = Buffer.from((await fetchMessage(run, id, "raw")).raw, "base64url");
    const { mime } = await parseMail({ uid: 0, mailbox: "Spam", source: bytes.toString(), bytes }, at);
    const { text } = mailMediaOf(mime);
    const input = { from_email: normalizeMailAddress(sender), subject, text, headers: {}, has_attachments: false };
    const classifier = triageModelOf(model, "gmail_spam_triage");
    return spamKindOfTriage(await modelVerdict(input, { at, desks: DESK_ROUTES }, classifier));
  }

  async function raiseCard(
    account: string,
    { id, sender, subject }: GmailMessage,
    kind: RescueKind,
    reason: string,
  ): Promise<void> {
    const holder = brand.anchor();
    if (!holder) return;
    // The dedupe key is made of the account and the mail's id, so a second proposal for the same
    // mail carries the same key. The payload holds the two values that gmailSpamDecisionOf needs
    // to find the mail again.
    await brand.cards.propose({
      ...cardFor(holder),
      kind: GMAIL_SPAM_CARD,
      dedupe_key: `gmail_spam:${account}:${id}`,
      title: `垃圾箱里有一封像${kind === "creator" ? "红人" : "客户"}来信：${cutCharacters(singleSpaced(subject), 40)}`,
      summary: `${normalizeMailAddress(sender)} 发来。${reason}。`,
      subject: { object: { type: "gmail_message", id } },
      options: OPTIONS,
      payload: { account, gmail_id: id },
    });
  }

  return {
    async maybeRun(): Promise<void> {
      const runs = runsOf();
      if (runs.size === 0) return;
      const ledger = brand.openJsonFile(SPAM_SCAN_FILE, LEDGER_FORM);
      const at = brand.clock.now();
      const { rows, last } = ledger.read();
      if (last !== undefined && timeOf(at) - timeOf(last) < SCAN_EVERY_MS) return;
      // Rows are kept longer than Gmail keeps spam, so a mail that is still listed has not been
      // forgotten here.
      const kept = Object.entries(rows).filter(([, row]) => timeOf(at) - timeOf(row.at) <= REMEMBERED_MS);
      // Written before any mail is read. A scan that fails halfway therefore waits the full
      // interval too, instead of starting over at the next call.
      ledger.write({ rows: Object.fromEntries(kept), last: at });

      let modelCalls = 0;
      for (const [account, run] of runs) {
        // Addresses this account has exchanged mail with, taken from up to 5000 stored records.
        // Records in the spam folder are left out, or a spammer's earlier mail would make them a
        // known sender.
        const known = new Set(
          store
            .list({ account, limit: 5000 })
            .flatMap(({ from, to, folder_kind }) =>
              folder_kind === "spam" ? [] : [from, ...to].map(({ email }) => email),
            ),
        );
        for (const mail of await listMessages(run, { query: "in:spam", includeSpamTrash: true, maxPages: 1 })) {
          const key = `${account}:${mail.id}`;
          if (ledger.read().rows[key]) continue;
          const known_sender = known.has(normalizeMailAddress(mail.sender));
          const { verdict, reason, kind: likely } = spamRuleVerdict({ ...mail, from: mail.sender }, { known_sender });
          // It stays out of the ledger, for a scan that can ask.
          if (verdict === "uncertain" && (!model.isAvailable() || ++modelCalls > MOST_MODEL_CALLS)) continue;
          // An uncertain mail takes the model's answer, a likely one the kind the rules gave, and
          // any other verdict gives false and so no card.
          const kind = verdict === "uncertain" ? await kindByModel(run, mail) : verdict === "likely" && likely;
          if (kind) await raiseCard(account, mail, kind, reason);
          // Saved after each mail, with or without a card. If the model or the proposal throws,
          // this mail has no row yet and can be judged again, while those before it stay done. The
          // rows are read afresh so that earlier ones of this loop are kept.
          ledger.write({ last: at, rows: { ...ledger.read().rows, [key]: { at } } });
        }
      }
    },

    /** Whether the mail was moved. */
    async decide({ account, gmail_id, choice }: SpamDecision): Promise<boolean> {
      // The account may have been disconnected since the card was raised. Then nothing is moved
      // and the answer is false.
      const run = runsOf().get(account);
      if (!run || choice !== "rescue") return false;
      await run(GMAIL_ACTIONS.modify, { messageIds: [gmail_id], addLabelIds: ["INBOX"], removeLabelIds: ["SPAM"] });
      return true;
    },
  };
}
