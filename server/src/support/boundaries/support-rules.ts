/*
 * Supplies the rule texts for chat answers and mail drafts, each built from a vertical's pack that
 * is combined with content under the brand's id.
 */
import {
  chatAnswerRulesText,
  emailDraftRulesText,
  getVerticalPack,
  packWithContent,
} from "@plenvaro/support-core/packs";
import type { Brand } from "../../assembly/brand.ts";
import type { SupportRules } from "../../runs/request/support-rules.ts";

/** Whoever has it answers customers. */
export const SUPPORT_SKILL = "customer-care";

/** The rules for replies, with the brand's own content. */
export function createSupportRules({ id }: Brand): SupportRules {
  // Anything but "digital" gets the goods pack, an undefined vertical included.
  const packOf = (vertical: string | undefined) =>
    packWithContent(getVerticalPack(vertical === "digital" ? "digital" : "goods"), id);
  return {
    skills: [SUPPORT_SKILL],
    chatAnswering: (vertical, use) => chatAnswerRulesText({ vertical: packOf(vertical), use }),
    mailDraft: (vertical, use) => emailDraftRulesText({ vertical: packOf(vertical), use }),
  };
}
