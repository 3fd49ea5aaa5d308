import type { MessageKind } from "../kinds.ts";
import type { MessageRecord, MessageSource } from "../message.ts";
import type { HitCounts } from "./hit-counts.ts";

/** The rule that sends the daily digest. It has no conditions, and so hits no mail. */
export const DIGEST_SYSTEM_RULE_ID = "mrule_system_digest";

export type RuleCondition =
  | { type: "from" | "to_account" | "subject_has" | "body_has"; value: string }
  /** A description in plain words, which only the model can test. */
  | { type: "ai"; value: string }
  | { type: "kind"; value: MessageKind }
  | { type: "source"; value: MessageSource }
  | { type: "has_attachment"; value: boolean };

export interface RuleWhen {
  match: "all" | "any";
  conditions: RuleCondition[];
  /** Senders to whom the rule doesn't apply: addresses, or "@" and a domain. */
  except?: string[];
}

/** None of them sends anything: a draft waits for approval like any other. */
export const MESSAGE_RULE_ACTION_TYPES = ["hand_to", "notice", "label", "record", "notify", "digest", "draft"] as const;

export type DestinationAction = { type: "hand_to"; position_id: string } | { type: "notice" };
export type RecordAction = { type: "record"; sink_id?: string; sink_name?: string };

export type RuleAction =
  | DestinationAction
  | RecordAction
  | { type: "label"; label: string }
  | { type: "notify"; person_id?: string }
  | { type: "digest" }
  | { type: "draft"; instruction?: string };

/** A personal rule is shown only to its author. With `account` it applies only to that mailbox. */
export type RuleScope = { kind: "brand" } | { kind: "personal"; account?: string };

export interface RuleDraft {
  name: string;
  scope: RuleScope;
  when: RuleWhen;
  actions: RuleAction[];
  /** The sentence from which it was made. */
  origin_text: string;
}

export interface MessageRule extends RuleDraft, HitCounts {
  id: string;
  enabled: boolean;
  order: number;
  revision: number;
  by: string;
  updated_by: string;
  created_at: string;
  updated_at: string;
  deleted_at?: string;
  deleted_by?: string;
  /** Only of the digest rule: the local time of day at which it goes out, and the last day on which it did. */
  time?: string;
  last_sent_day?: string;
}

/** What a brand has that rules can name. */
export interface RuleContext {
  positions?: readonly { id: string; name_zh: string }[];
  labels?: readonly { id: string; name_zh: string }[];
  sinks?: readonly { id: string; name: string }[];
  personName?: (person_id: string) => string | undefined;
}

/** A mail as rules see it. */
export interface RuleMail {
  from_email: string;
  from_name?: string;
  subject: string;
  text: string;
  account?: string;
  source?: MessageSource;
  has_attachments: boolean;
  kind?: MessageKind;
}

export function ruleMailOf({ from, subject, text, account, source, attachments, triage }: MessageRecord): RuleMail {
  return {
    from_email: from.email,
    ...(from.name !== undefined && { from_name: from.name }),
    subject,
    text,
    account,
    ...(source && { source }),
    has_attachments: attachments.some(({ inline }) => !inline),
    ...(triage?.kind && { kind: triage.kind }),
  };
}

export function isDestination(action: RuleAction): action is DestinationAction {
  return action.type === "hand_to" || action.type === "notice";
}

/** The rules that are in force, in the order of their list. */
export function activeRules(rules: readonly MessageRule[]): MessageRule[] {
  return rules.filter((rule) => rule.enabled && !rule.deleted_at).sort((a, b) => a.order - b.order);
}

/** What people said to make the rules that are in force. Memory need not keep those words a second time. */
export function ruleSentences(rules: readonly MessageRule[]): string[] {
  return activeRules(rules).flatMap(({ origin_text }) => origin_text || []);
}
