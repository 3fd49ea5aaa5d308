import type {
  MessageRecord,
  MessageRule,
  RuleAction,
  RuleCondition,
  TriageInput,
  TriageVerdict,
} from "@plenvaro/channels/messages";

export const NOW = "2026-03-10T08:00:00.000Z";

export function mail(id: string, fields: Partial<MessageRecord> = {}): MessageRecord {
  return {
    id,
    workspace_id: "ws_1",
    account: "care@brand.example",
    folder: "INBOX",
    folder_kind: "inbox",
    thread_id: `t_${id}`,
    references: [],
    headers: {},
    from: { email: "ann@shop.example", name: "Ann" },
    to: [{ email: "care@brand.example" }],
    cc: [],
    bcc: [],
    subject: "My lamp",
    snippet: "It flickers",
    text: "It flickers at night.",
    has_remote_images: false,
    attachments: [],
    date: NOW,
    received_at: NOW,
    flags: { read: false, starred: false, answered: false, draft: false },
    labels: [],
    route: "inbox",
    ...fields,
  };
}

export function verdict(fields: Partial<TriageVerdict> = {}): TriageVerdict {
  return {
    route: "inbox",
    labels: [],
    needs_reply: true,
    priority: "normal",
    summary: "",
    confidence: 0.9,
    by: "model",
    reasons: [],
    at: NOW,
    ...fields,
  };
}

export function input(fields: Partial<TriageInput> = {}): TriageInput {
  return {
    from_email: "ann@shop.example",
    subject: "My lamp",
    text: "It flickers.",
    has_attachments: false,
    headers: {},
    ...fields,
  };
}

export function rule(
  id: string,
  conditions: RuleCondition[],
  actions: RuleAction[],
  fields: Partial<MessageRule> = {},
): MessageRule {
  return {
    id,
    name: id,
    scope: { kind: "brand" },
    when: { match: "all", conditions },
    actions,
    origin_text: `said ${id}`,
    enabled: true,
    order: 1,
    revision: 1,
    by: "p_1",
    updated_by: "p_1",
    created_at: NOW,
    updated_at: NOW,
    ...fields,
  };
}
