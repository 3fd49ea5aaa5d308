/*
 * Collects the digest lines of a day into entries and announces them once the digest rule's time
 * has come. The digest's settings live in a message rule with a fixed id, for which a default
 * stands in until one is stored. A tick checks that rule, marks the day as sent, builds the
 * entries and then notifies people and appends an event.
 */
import { DIGEST_SYSTEM_RULE_ID, type MessageRule } from "@plenvaro/channels/messages";
import { localTime, type InboxContext } from "../context.ts";
import { tell } from "./notices.ts";
import { sampleOf } from "./trial.ts";

const DEFAULT_TIME = "18:00";

/** It is stored from its first change on. */
export function digestRuleOf({ store, brand }: InboxContext): MessageRule {
  const now = brand.clock.now();
  return (
    store.messageRules().find(({ id }) => id === DIGEST_SYSTEM_RULE_ID) ?? {
      id: DIGEST_SYSTEM_RULE_ID,
      name: "每日简报",
      scope: { kind: "brand" },
      when: { match: "all", conditions: [] },
      actions: [],
      origin_text: "",
      enabled: true,
      order: 0,
      revision: 1,
      by: "system",
      updated_by: "system",
      created_at: now,
      updated_at: now,
      time: DEFAULT_TIME,
    }
  );
}

export function digestOf({ store, brand }: InboxContext, day = localTime(brand).day) {
  // One mail may have lines from several rules; grouping makes them one entry with several rule
  // ids. Mails no longer in the store are dropped.
  const lines = Map.groupBy(store.digestLines(day), ({ message_id }) => message_id);
  const entries = [...lines].flatMap(([id, ofMail]) => {
    const mail = store.get(id);
    return mail
      ? { ...sampleOf(mail), summary: mail.triage?.summary, rule_ids: ofMail.map(({ rule_id }) => rule_id) }
      : [];
  });
  return { day, entries };
}

/** Announces the day's digest once its time has come. Gives the number of its entries. */
export function digestTick(context: InboxContext): number {
  const { store, brand } = context;
  const rule = digestRuleOf(context);
  const { day, time } = localTime(brand);
  // Times are compared as text, which holds for zero-padded hours: "09:30" sorts before "18:00".
  // Any later tick on the same day still qualifies, so a late one sends the digest too.
  if (!rule.enabled || time < (rule.time ?? DEFAULT_TIME) || rule.last_sent_day === day) return 0;
  // First, so that it goes out at most once a day whatever fails below.
  store.putMessageRule({ ...rule, last_sent_day: day });
  const { entries } = digestOf(context, day);
  // The day is already marked by now, so lines that arrive after an empty digest aren't announced
  // that day.
  if (entries.length === 0) return 0;

  const fed = new Set(entries.flatMap(({ rule_ids }) => rule_ids));
  const authors = store.messageRules().flatMap(({ id, by }) => (fed.has(id) ? by : []));
  // The digest goes to the authors of the rules that fed it, each once. If none of those rules is
  // found, the brand's anchor gets it, if there is one.
  const people = new Set(authors.length > 0 ? authors : [brand.anchor()?.person_id ?? []].flat());
  const notice = { category: "reminder", text: `消息简报：今天 ${entries.length} 封`, href: "/messages?panel=digest" };
  for (const person_id of people)
    tell(context, "message_digest", { ...notice, person_id, key: `message_digest:${day}` });
  brand.events.append({
    type: "message_rule.digest_sent",
    actor: { kind: "system", id: "message_rule" },
    subject: { type: "message_rule", id: rule.id },
    payload: { entries: entries.length, people: people.size },
  });
  return entries.length;
}
