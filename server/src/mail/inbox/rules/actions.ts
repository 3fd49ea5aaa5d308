/*
 * Puts the outcome of rules into effect on mail, both for a fresh resolution and for old mail that
 * a rule is applied to afterwards. Both ways share the label step; only fresh mail leads to digest
 * lines, notices, records and drafts, and only the pass over old mail sets destinations here.
 * Mails and rules are read again from the store by id before they are rewritten, because earlier
 * steps may have changed them.
 */
import {
  recordMessageRuleHit,
  resolveRuleActions,
  type FiredAction,
  type MessageRecord,
  type MessageRule,
  type RecordAction,
  type RuleResolution,
} from "@plenvaro/channels/messages";
import { isOpen, localTime, threadLink, type InboxContext } from "../context.ts";
import { handToPosition } from "../handing/hand-off.ts";
import { draftByRule } from "../handing/reply-drafts.ts";
import { tell } from "./notices.ts";
import { pastHits } from "./trial.ts";

export const MESSAGE_RULE_OUTBOUND_ACTION = "message_rule_record";

/** What rules ask for besides a destination. Done again for the same mail, it doubles nothing. */
export async function carryOut(context: InboxContext, mail: MessageRecord, resolution: RuleResolution): Promise<void> {
  const { store, brand, chart } = context;
  const { labels, digests, notifications, records, draft } = resolution;
  addLabels(context, mail.id, labels);
  for (const { rule } of digests)
    store.putDigestLine({ message_id: mail.id, rule_id: rule.id, day: localTime(brand).day });
  for (const { rule, action } of notifications) {
    // Without a named person the notice goes to the rule's author. Someone who is no longer a
    // member is passed over.
    const person_id = action.person_id ?? rule.by;
    if (!chart.memberIds().includes(person_id)) continue;
    const text = `规则「${rule.name}」：${mail.from.name || mail.from.email} 来信「${mail.triage?.summary || mail.subject}」`;
    const notice = { person_id, category: "reminder", text, href: threadLink(mail.thread_id) };
    // The key names the mail and not the rule, so two rules that notify one person of the same
    // mail use the same key.
    tell(context, "message_rule", { ...notice, key: `message_rule_hit:${mail.id}` });
  }
  // Records are written one after another, and a rejected write ends the method before the draft.
  for (const record of records) await writeRecord(context, mail, record);
  if (draft) await draftByRule(context, mail, draft, resolution.destination?.action);
}

export function countHit({ store, brand }: InboxContext, rule_id: string, at: string): void {
  // The rule is looked up afresh so that each hit builds on the last stored count. A rule that
  // isn't in the store is ignored.
  const rule = store.messageRules().find(({ id }) => id === rule_id);
  if (rule) store.putMessageRule(recordMessageRuleHit(rule, at, brand.clock.now()));
}

/**
 * Sorts recent mail as if the rule had been there. It gets its labels and, where nobody has taken it yet, its destination.
 * Nobody is notified of old mail, and none is answered.
 */
export async function applyPast(context: InboxContext, rule: MessageRule): Promise<{ matched: number; moved: number }> {
  const { store, brand } = context;
  const { hits } = await pastHits(context, rule);
  const handedThreads = new Set<string>();
  let moved = 0;
  for (const { mail: seen, hit } of hits) {
    // The hits were collected before several awaits, so the current mail is fetched and one that
    // has gone is skipped.
    const mail = store.get(seen.id);
    if (!mail) continue;
    const { rule_hits = [] } = mail.triage ?? {};
    // A hit is noted and counted once per mail and rule, so a second pass over the same mail
    // doesn't raise the count. Mail without triage has nowhere to keep the hit, but still gets its
    // labels.
    if (mail.triage && !rule_hits.some(({ rule_id }) => rule_id === rule.id)) {
      store.update(mail.id, { triage: { ...mail.triage, rule_hits: [...rule_hits, { rule_id: rule.id, ...hit }] } });
      countHit(context, rule.id, mail.date);
    }
    const { labels, destination } = resolveRuleActions([{ rule, ...hit }]);
    addLabels(context, mail.id, labels);
    // This comes after the labels, so mail that someone has already taken is labelled but not
    // moved.
    if (!destination || !isOpen(context, mail) || handedThreads.has(mail.thread_id)) continue;
    const { action } = destination;
    if (action.type === "notice") {
      store.update(mail.id, { handled: { as: "notice", by: rule.by, at: brand.clock.now() } });
    } else {
      // Marked before the attempt, so a refused handing isn't tried again for the next mail of the
      // thread. With three matching mails in one thread, matched is 3 and moved at most 1. Notices
      // don't mark the thread and are settled mail by mail.
      handedThreads.add(mail.thread_id);
      if (!(await handToPosition(context, mail, action.position_id, rule.by)).accepted) continue;
    }
    moved++;
  }
  return { matched: hits.length, moved };
}

function addLabels({ store }: InboxContext, id: string, labels: readonly string[]): void {
  const mail = labels.length > 0 ? store.get(id) : undefined;
  // The set drops repeats and keeps the order: a, b joined with b, c gives a, b, c.
  if (mail) store.update(id, { labels: [...new Set([...mail.labels, ...labels])] });
}

/** The row holds the summary, and never the mail's own text. */
async function writeRecord(
  { brand, slots, store }: InboxContext,
  mail: MessageRecord,
  { action }: FiredAction<RecordAction>,
) {
  const sinks = slots.recordSinks?.(brand);
  const plain = (name = ""): string => name.trim().toLowerCase();
  // An id takes precedence over a name. Names are compared without outer spaces or case, so "
  // Leads " finds "leads".
  const sink = sinks
    ?.list()
    .find(({ id, name }) => (action.sink_id ? id === action.sink_id : plain(name) === plain(action.sink_name)));
  const { summary = "", kind, rule_hits = [] } = mail.triage ?? {};
  // These are the names of all rules noted as hits on the mail, not just the one that asked for
  // the record.
  const rules = store
    .messageRules()
    .flatMap(({ id, name }) => (rule_hits.some(({ rule_id }) => rule_id === id) ? name : []));
  // The write goes ahead even when no sink matched, with an undefined id. The source key joins
  // mail and destination, so two rules that record one mail in one sink share a key.
  await sinks?.write(sink?.id, {
    source_key: `message_rule:${mail.id}:${sink?.id ?? action.sink_name ?? "local"}`,
    sent_at: mail.date,
    channel: mail.source ?? "email",
    action: MESSAGE_RULE_OUTBOUND_ACTION,
    kind: MESSAGE_RULE_OUTBOUND_ACTION,
    counterpart: mail.from.name || mail.from.email,
    thread_title: mail.subject,
    subject: mail.subject,
    content: summary,
    message: { from: mail.from.email, received_at: mail.date, kind, summary, rules, link: threadLink(mail.thread_id) },
  });
}
