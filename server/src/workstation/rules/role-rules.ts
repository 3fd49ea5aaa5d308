/*
 * Keeps the approved rules of a brand's roles in a book that is stored in a file. A card's
 * decision leads to learnFrom, which may add a rule, and sectionsOf hands a role's rules to its
 * runs as prompt sections.
 */
import { newId } from "@plenvaro/api";
import { createRoleRuleBook, ruleFromCard } from "@plenvaro/contracts/cards";
import type { PromptSection } from "@plenvaro/contracts/runs";
import type { Brand } from "../../assembly/brand.ts";
import { createFileRoleRuleBackend } from "./rule-file.ts";

export interface RoleRules {
  /** Does nothing for a card that approves no rule, or whose rule is in the book already. */
  learnFrom(card_id: string): void;
  sectionsOf(role_id: string): PromptSection[];
}

export function createRoleRules(brand: Brand, file: string): RoleRules {
  const book = createRoleRuleBook(createFileRoleRuleBackend(brand, file));
  return {
    learnFrom(card_id) {
      const card = brand.cards.get(card_id);
      // A card that is gone and a card that yields no rule both end here without an error.
      const rule = card && ruleFromCard(card, newId("rule"), brand.clock.now());
      if (rule) book.add(rule);
    },
    sectionsOf(role_id) {
      const section = book.section(brand.id, role_id);
      return section ? [section] : [];
    },
  };
}
