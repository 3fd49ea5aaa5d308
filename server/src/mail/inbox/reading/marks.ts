/*
 * Changes what is marked on a mail: its flags, its labels and who has dealt with it. Flags and
 * labels are saved in the store and then passed to the mailbox as IMAP flags or keywords, while a
 * claim stays in the store and expires the conversation's open cards. Claiming as a notice and
 * acknowledging notices in bulk both go through setFlags, so they mark the mail as read in the
 * mailbox too.
 */
import { hash } from "node:crypto";
import { ApiError } from "@plenvaro/api";
import type { MessageFlags, MessageKind, MessageRecord } from "@plenvaro/channels/messages";
import { expireThreadCards } from "../cards.ts";
import { matterIdsOf, requireMessage, type InboxContext, type Person } from "../context.ts";
import type { Writeback } from "../mailboxes.ts";

type FlagChange = Partial<Omit<MessageFlags, "draft">>;

const IMAP_FLAGS = [
  ["read", "\\Seen"],
  ["starred", "\\Flagged"],
  ["answered", "\\Answered"],
] as const;
const MOST_MERGED = 100_000;
const MOST_ACKNOWLEDGED = 5000;

/** Flags, labels and claims. The store is changed first, and the mailbox follows where it can. */
export function createMarks(context: InboxContext) {
  const { brand, store, mailboxes } = context;
  // The part of a record that says who dealt with it, how and when. claim and ackNotices share it,
  // so both write the same shape.
  const handled = (as: "notice" | "me", { person_id }: Person) => ({
    handled: { as, by: person_id, at: brand.clock.now() },
  });

  async function setFlags(id: string, change: FlagChange): Promise<{ message: MessageRecord; writeback: Writeback }> {
    const mail = requireMessage(context, id);
    const message = store.update(id, { flags: { ...mail.flags, ...change } }) ?? mail;
    // Only flags named in the change are sent. { read: true, starred: false } adds "\\Seen" and
    // removes "\\Flagged"; answered is undefined there, equals neither value and stays as it is.
    const set = (value: boolean): string[] =>
      IMAP_FLAGS.flatMap(([name, flag]) => (change[name] === value ? flag : []));
    return { message, writeback: await mailboxes.changeFlags(message, { add: set(true), remove: set(false) }) };
  }

  // Throws at the first unknown id. Callers run it before they write, so a bad label changes
  // nothing.
  function requireLabels(ids: readonly string[]): void {
    const known = store.labels();
    const unknown = ids.find((id) => !known.some((label) => label.id === id));
    if (unknown !== undefined) throw new ApiError("invalid_input", `没有这个标签：${unknown}`);
  }

  return {
    setFlags,

    labels: () => ({ labels: store.labels() }),

    putLabel(label: { id: string; name_zh: string }) {
      store.putLabel(label);
      return { labels: store.labels() };
    },

    deleteLabel: (id: string) => ({ deleted: store.deleteLabel(id) }),

    async setLabels(id: string, wanted: readonly string[]) {
      const mail = requireMessage(context, id);
      const labels = [...new Set(wanted)];
      const added = labels.filter((label) => !mail.labels.includes(label));
      // Only new labels are checked, so a mail that still carries an unknown label can be edited
      // without an error.
      requireLabels(added);
      const message = store.update(id, { labels }) ?? mail;
      // For a mail with labels a and b and the wish b and c, c is added, a is removed and b is not
      // touched.
      const remove = mail.labels.filter((label) => !labels.includes(label)).map(keywordOf);
      await mailboxes.changeKeywords(message, { add: added.map(keywordOf), remove });
      return { message };
    },

    mergeLabels(from: string, into: string) {
      if (from === into) throw new ApiError("invalid_input", "标签不能并到它自己里");
      requireLabels([into]);
      const mails = store.list({ label: from, limit: MOST_MERGED });
      // Relabelling and deleting are one transaction, so no mail is left with a label that is
      // already gone. The Set keeps a mail that had both labels from getting the target twice.
      store.transaction(() => {
        for (const mail of mails)
          store.put({ ...mail, labels: [...new Set([...mail.labels.filter((label) => label !== from), into])] });
        store.deleteLabel(from);
      });
      return { moved: mails.length, labels: store.labels() };
    },

    async claim(actor: Person, id: string, as: "notice" | "me" | "none") {
      const mail = requireMessage(context, id);
      const message = store.update(id, as === "none" ? { handled: undefined } : handled(as, actor));
      // Giving up a claim ends here: it brings back no cards and does not change the read flag.
      if (as === "none") return { message };
      const { thread_id } = mail;
      await expireThreadCards(brand, { thread_id, matter_ids: matterIdsOf([mail]), reason: `claimed_${as}`, ...actor });
      // A notice needs no further attention and is marked as read, while "me" leaves the flag
      // alone.
      return as === "notice" ? setFlags(id, { read: true }) : { message };
    },

    async ackNotices(
      actor: Person,
      { thread_ids = [], kind, suspicious }: { thread_ids?: string[]; kind?: MessageKind; suspicious?: boolean },
    ) {
      const rows = store.threads({ claim: "notice", limit: MOST_ACKNOWLEDGED }).filter((row) => {
        const isSuspicious = row.labels.includes("suspicious");
        // A suspicious conversation never matches by kind, so acknowledging all of one kind cannot
        // sweep it away unseen. It has to be asked for as suspicious or by its thread id.
        if ((suspicious && !isSuspicious) || (kind && (isSuspicious || row.kind !== kind))) return false;
        // An empty list of ids means no restriction, not no rows.
        return thread_ids.length === 0 || thread_ids.includes(row.thread_id);
      });
      const outcomes: Writeback[] = [];
      for (const { claim_message_id: id = "" } of rows) {
        // Only mails that the store could update are counted and written back.
        if (store.update(id, handled("notice", actor))) outcomes.push((await setFlags(id, { read: true })).writeback);
      }
      // The least successful outcome speaks for the whole batch: "written", "failed", "written"
      // gives "failed". With no mail acknowledged it is undefined.
      const writeback = (["failed", "local_only", "written"] as const).find((outcome) => outcomes.includes(outcome));
      return { acked: outcomes.length, writeback };
    },
  };
}

/** An IMAP keyword is a plain ASCII word. */
function keywordOf(label: string): string {
  // A label made only of ASCII letters, digits and underscores is used as it is. Any other becomes
  // the first 12 hex digits of its hash, which is the same each time, so a later removal names the
  // keyword that was added.
  return `Plenvaro_${/^\w+$/.test(label) ? label : hash("sha256", label).slice(0, 12)}`;
}
