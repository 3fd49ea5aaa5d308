/*
 * Builds the prompt section with the brand's rules for answering customers, in a chat or a mail
 * wording, for roles that have a skill the rules name.
 */
import type { PromptSection } from "@plenvaro/contracts/runs";
import { baseRoleId } from "@plenvaro/contracts/team";

const CHAT_ROLE_ID = "dtc.live-chat";
const SUPPORT_RULES_ORDER = 40;

/** How the brand answers its customers. */
export interface SupportRules {
  /** The skills whose runs get the rules. */
  skills: readonly string[];
  chatAnswering(vertical: string | undefined, use: "run"): string;
  mailDraft(vertical: string | undefined, use: "run"): string;
}

export function supportRulesSection(
  rules: SupportRules,
  { skills, role_id, vertical }: { skills: readonly { name: string }[]; role_id: string; vertical?: string },
): PromptSection | undefined {
  // One shared skill name is enough; if either list is empty, there is no section.
  if (!skills.some(({ name }) => rules.skills.includes(name))) return undefined;
  // Every role whose base id isn't the chat one gets the mail wording.
  const isChat = baseRoleId(role_id) === CHAT_ROLE_ID;
  const text = isChat ? rules.chatAnswering(vertical, "run") : rules.mailDraft(vertical, "run");
  return { id: "support_rules", name: "客服回信规则", order: SUPPORT_RULES_ORDER, text };
}
