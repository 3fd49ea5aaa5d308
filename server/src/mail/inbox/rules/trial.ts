/*
 * Tries a rule draft on recent mail and reports what it would have caught, without storing
 * anything. trialPool picks the mail, pastHits has the model judge only what the draft can't
 * decide by itself and then evaluates the draft on the whole pool, and tryRule turns the hits into
 * counts, a sample and a list of changed destinations. Judging is capped, so a trial can be
 * partial; ai_checked and ai_skipped say how far it got.
 */
import {
  aiRulePrompts,
  currentDestination,
  evaluateRule,
  isOwnMessage,
  MESSAGE_RULE_TRIAL_DAYS,
  messageTime,
  needsAi,
  parseRuleHits,
  ruleMailOf,
  type MessageRecord,
  type RuleDraft,
  type RuleHit,
} from "@plenvaro/channels/messages";
import { DAY_MS } from "@plenvaro/contracts/durations";
import type { InboxContext } from "../context.ts";
import type { InboxModel } from "../inbox-model.ts";
import { fencedMail, mailTextOf, parseObject, promptOf, UNTRUSTED_DATA_RULE } from "../sorting/prompts.ts";

export type MailSample = Pick<MessageRecord, "id" | "thread_id" | "from" | "subject" | "date">;

export interface Trial {
  scanned: number;
  matched: number;
  sample: MailSample[];
  /** The mails that the rule would send somewhere else than they went. */
  changed: (MailSample & { was: string; to: string })[];
  ai_checked?: number;
  /** Some mail could only have been judged by the model, and wasn't. */
  ai_skipped?: true;
  credits?: number;
}

/** What a trial asked of the model. */
export interface TrialUsage {
  calls: number;
  decision_calls: number;
  characters: number;
  input_tokens: number;
  output_tokens: number;
}

export const SAMPLE_SIZE = 5;
const POOL_SIZE = 5000;
const BATCH_SIZE = 10;
const AI_CHECK_LIMIT = { completion: 40, native: 100 };
const JUDGED_CHARS = 600;
const TASK = "message_rule_trial";

const JUDGE_SYSTEM = [
  '判断 mails 里哪些信符合 description。只输出 {"hits": [{"id": "…", "confidence": 0 到 1}]}，不符合的不要列。',
  UNTRUSTED_DATA_RULE,
].join("\n");

export function sampleOf({ id, thread_id, from, subject, date }: MessageRecord): MailSample {
  return { id, thread_id, from, subject, date };
}

/** The recent mail from outside, newest first. */
export function trialPool({ store, brand }: InboxContext): MessageRecord[] {
  // The limit applies to the stored list before the filter, so own mail, spam and trash use up
  // places in it and the pool can be smaller than POOL_SIZE.
  const since = Date.parse(brand.clock.now()) - MESSAGE_RULE_TRIAL_DAYS * DAY_MS;
  return store
    .list({ limit: POOL_SIZE })
    .filter(
      (mail) => messageTime(mail) >= since && !isOwnMessage(mail) && !["spam", "trash"].includes(mail.folder_kind),
    );
}

/** Changes nothing. */
export async function tryRule(context: InboxContext, draft: RuleDraft): Promise<Trial> {
  const { scanned, hits, usage, ...judged } = await pastHits(context, draft);
  const mails = hits.map(({ mail }) => mail);
  // Only the first hand_to or notice action counts as the destination. A draft with neither, such
  // as one that only labels, leaves this undefined, and then no mail is listed as changed.
  const to = draft.actions.flatMap((action) =>
    action.type === "hand_to" ? action.position_id : action.type === "notice" ? "notice" : [],
  )[0];
  const changed = mails.flatMap((mail) => {
    const was = currentDestination(mail);
    return to === undefined || to === was ? [] : { ...sampleOf(mail), was, to };
  });
  // Usage is missing when the model judged nothing, and the estimator is an optional slot. Either
  // way credits stays undefined.
  const credits = usage && context.slots.estimateCredits?.(context.brand, usage);
  return {
    scanned,
    matched: mails.length,
    sample: mails.slice(0, SAMPLE_SIZE).map(sampleOf),
    changed,
    ...judged,
    credits,
  };
}

export async function pastHits(context: InboxContext, draft: RuleDraft) {
  const pool = trialPool(context);
  const undecided = pool.filter((mail) => needsAi(draft, ruleMailOf(mail)));
  const description = aiRulePrompts([{ id: "", when: draft.when }])[0]?.text ?? "";
  const { confidences, usage } = await judge(context.model, description, undecided);
  const hits = pool.flatMap((mail): { mail: MessageRecord; hit: Omit<RuleHit, "rule_id"> }[] => {
    // A mail that wasn't judged has no confidence here, and evaluateRule gets undefined for it
    // rather than 0.
    const hit = evaluateRule(draft, ruleMailOf(mail), confidences.get(mail.id));
    return hit ? [{ mail, hit }] : [];
  });
  return {
    scanned: pool.length,
    hits,
    ...(confidences.size > 0 && { ai_checked: confidences.size, usage }),
    ...(confidences.size < undecided.length && { ai_skipped: true as const }),
  };
}

async function judge(model: InboxModel, description: string, mails: readonly MessageRecord[]) {
  const confidences = new Map<string, number>();
  const native = mails.length > 0 ? model.nativeJudge(TASK) : undefined;
  const shown = (mail: MessageRecord) => fencedMail(mailTextOf(mail), JUDGED_CHARS);
  let calls = 0;
  // The native judge takes one mail per call. Its first undefined ends the loop, and the mails
  // from there on are left to the batches below. A confidence of 0 is an answer and doesn't stop
  // it.
  for (const mail of native ? mails.slice(0, AI_CHECK_LIMIT.native) : []) {
    const yes = await native?.(`这封信是否符合：${description}`, JSON.stringify(shown(mail)));
    if (yes === undefined) break;
    confidences.set(mail.id, yes);
  }
  const decision_calls = confidences.size;
  // The completion limit counts from the start of the list, native answers included. After 12 of
  // those, mails 12 to 39 are left, in batches of 10, 10 and 8; after 40 or more, none are.
  const left = mails.slice(decision_calls, AI_CHECK_LIMIT.completion);
  for (let start = 0; start < left.length; start += BATCH_SIZE) {
    const batch = left.slice(start, start + BATCH_SIZE);
    const request = { description, mails: batch.map((mail) => ({ id: mail.id, ...shown(mail) })) };
    const { hits } = parseObject((await model.ask(TASK, promptOf(JUDGE_SYSTEM, request))) ?? "");
    // A reply without a hits array ends the judging. Its batch gets no confidences and isn't
    // counted as a call, so those mails show up as skipped.
    if (!Array.isArray(hits)) break;
    calls++;
    const ids = batch.map(({ id }) => id);
    // The prompt tells the model to leave out mails that don't match, so the whole batch starts at
    // 0 and the hits overwrite that. Without this, a mail left out would look unjudged.
    for (const id of ids) confidences.set(id, 0);
    for (const { id, confidence } of parseRuleHits(hits, ids)) confidences.set(id, confidence);
  }
  // Usage is reckoned from the number of judged mails, not measured. 25 mails by completion alone
  // make 17500 characters, 4375 input tokens and, over 3 calls, 600 output tokens.
  const characters = confidences.size * (decision_calls > 0 ? 1000 : 700);
  const usage = {
    calls,
    decision_calls,
    characters,
    input_tokens: Math.ceil(characters / 4),
    output_tokens: calls * 200,
  };
  return { confidences, usage };
}
