import { hash } from "node:crypto";
import { type HistoryPair, isBulkMail, stripQuoted } from "@plenvaro/support-core/learning";
import type { LearnerMail, MailLookBack } from "../../knowledge/imports/mail-look-back.ts";

const MOST_CHARS = 4000;
/** Where triage has sorted the mail, only what customers write counts: a mailbox holds private mail too. */
const CUSTOMER_KINDS: ReadonlySet<unknown> = new Set([undefined, "customer_question", "after_sales", "inquiry"]);

/** What customers asked, each with the reply that a colleague sent. */
export function historyPairs({ mails, machine, ours }: MailLookBack): HistoryPair[] {
  const threads = Map.groupBy(mails, ({ thread_id }) => thread_id);
  threads.delete("");
  return [...threads.values()].flatMap((thread) => {
    const pairs: HistoryPair[] = [];
    let asked: LearnerMail[] = [];
    for (const mail of thread.toSorted((a, b) => Date.parse(a.date) - Date.parse(b.date))) {
      if (mail.sent) {
        const isColleagues = !isBulkMail(mail) && !machine.has(mail.message_id ?? "");
        if (isColleagues && asked.length > 0) pairs.push(pairOf(asked, mail));
        asked = [];
      } else if (!ours.has(mail.from.email.toLowerCase()) && CUSTOMER_KINDS.has(mail.kind) && !isBulkMail(mail)) {
        asked.push(mail);
      }
    }
    return pairs;
  });
}

function pairOf(asked: readonly LearnerMail[], { text, date: at, thread_id: thread }: LearnerMail): HistoryPair {
  const question = asked.map((mail) => ownWordsOf(mail.text)).join("\n\n");
  // A thread goes by its first Message-ID, which tells where the customer has their mail, and the cards name threads.
  const thread_id = hash("sha256", thread).slice(0, 16);
  const customer = asked.map(({ from }) => from.name ?? "").join("\n");
  return { question, human_answer: ownWordsOf(text), at, thread_id, customer };
}

function ownWordsOf(text: string): string {
  return stripQuoted(text.slice(0, MOST_CHARS));
}
