import type { DeskRoute, MessageRoute } from "../kinds.ts";
import type { MessageRecord } from "../message.ts";
import { ruleMailOf, type MessageRule, type RuleMail } from "../rules/rule.ts";
import type { SenderRule } from "../rules/senders.ts";

/** What triage reads of a mail. */
export interface TriageInput extends Omit<RuleMail, "kind"> {
  /** By their names in lower case. */
  headers: Readonly<Record<string, string>>;
  thread_id?: string;
  references?: readonly string[];
}

export interface TriageContext {
  at: string;
  /** The desks whose position is enabled. */
  desks: readonly DeskRoute[];
  model_halted?: boolean;
  messageRules?: readonly MessageRule[];
  senderRules?: readonly SenderRule[];
}

/** Without the kind of an earlier verdict: a message that is sorted again is sorted afresh. */
export function triageInputOf(record: MessageRecord): TriageInput {
  const { kind: _, ...mail } = ruleMailOf(record);
  return { ...mail, headers: record.headers, thread_id: record.thread_id, references: record.references };
}

export function allowedRoutes({ desks }: TriageContext): MessageRoute[] {
  return ["inbox", ...desks];
}

export function allowRoute(route: unknown, { desks }: TriageContext): MessageRoute {
  return desks.find((desk) => desk === route) ?? "inbox";
}
