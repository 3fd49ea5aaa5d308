/*
 * Composes the rule texts for email drafts and chat answers. Each takes the rules of the
 * vertical's pack, drops those that the materials don't support, and ends its list with a legend
 * whose attachment entry depends on what was dropped. An agent's run gets other terms than an
 * answer without one, and for email the rewriting rules too.
 */
import { singleSpaced } from "@plenvaro/contracts/lenient";
import type { AnsweredPolicy } from "../boundary.ts";
import { getVerticalPack } from "../get-vertical-pack.ts";
import type { ChatRules, Vertical, VerticalPack } from "../vertical-pack.ts";
import {
  attachmentTerm,
  CHAT_RUN_TERMS,
  CHAT_TERMS,
  COMMON_TERMS,
  EMAIL_AUTO_TERMS,
  EMAIL_RUN_TERMS,
  legend,
} from "./legends.ts";
import { filterRulesByMaterials, type Materials, type RuleSet, type SkippedRule } from "./materials.ts";

export interface RulesTextInput {
  /** Or its pack, where a brand has texts of its own. */
  vertical?: Vertical | VerticalPack | undefined;
  /**
   * Left out, it means what a support position can see, attachments included. An empty object
   * drops the rules about attachments instead.
   */
  materials?: Materials;
  /** "run" for an agent's run. Else it is for an answer without one. */
  use?: "run";
}

export interface ChatRulesTextInput extends RulesTextInput {
  /** What the merchant has decided. */
  boundaries?: readonly AnsweredPolicy[];
}

/**
 * Only the drafting rules pass the filter. The rewriting rules are added whole.
 */
export function emailDraftRulesText({ vertical, materials, use }: RulesTextInput): string {
  const { emailAgent, emailRewrite } = packOf(vertical).emailRules;
  const { kept, skipped } = filterRulesByMaterials(emailAgent, "email_agent", materials);
  const terms = [...(use === "run" ? EMAIL_RUN_TERMS : EMAIL_AUTO_TERMS), ...COMMON_TERMS, attachmentTerm(skipped)];
  return [
    ["回复草稿的要求：", ...kept].join("\n"),
    legend("上面要求里的字段名，在这里对应：", terms),
    ...(use === "run" ? [["同事用中文指挥你改稿时，另外遵守：", ...emailRewrite].join("\n")] : []),
  ].join("\n\n");
}

export function chatAnswerRulesText({ vertical, materials, use, boundaries }: ChatRulesTextInput = {}): string {
  // The merchant's boundaries go in before the filter runs, because `boundaryRuleIndex` counts the
  // full list. A rule dropped earlier would shift their place.
  const rules = renderChatRules(packOf(vertical).chatRules, boundaries);
  const { kept, skipped } = filterRulesByMaterials(rules, "chat", materials);
  const terms = [...(use === "run" ? CHAT_RUN_TERMS : CHAT_TERMS), ...COMMON_TERMS, attachmentTerm(skipped)];
  return [["硬性边界：", ...kept].join("\n"), legend("上面规则里的字段名，在这里对应：", terms)].join("\n\n");
}

/** The rules that neither text holds, since the position can't see what they speak of. */
export function skippedZoziRules({ vertical, materials }: RulesTextInput = {}): (SkippedRule & { set: RuleSet })[] {
  const { emailRules, chatRules } = packOf(vertical);
  const skippedIn = (set: RuleSet, lines: readonly string[]) =>
    filterRulesByMaterials(lines, set, materials).skipped.map((rule) => ({ set, ...rule }));
  // Rendered without boundaries, so what the merchant decided is not looked at here.
  return [...skippedIn("email_agent", emailRules.emailAgent), ...skippedIn("chat", renderChatRules(chatRules))];
}

function renderChatRules(
  { numbered, boundaryRuleIndex, boundaryRuleTemplate }: ChatRules,
  boundaries: readonly AnsweredPolicy[] = [],
): string[] {
  // A function, since "$&" in somebody's answer would mean something to `replace`.
  const decided = boundaries.map(({ statement }) =>
    boundaryRuleTemplate.replace("{statement}", () => singleSpaced(statement)),
  );
  // `toSpliced` returns a copy, so the pack's own list stays as it is for the next call. With
  // index 2 and two decisions, these become entries 2 and 3, and the former entry 2 becomes 4.
  return numbered.toSpliced(boundaryRuleIndex, 0, ...decided);
}

function packOf(vertical: RulesTextInput["vertical"]): VerticalPack {
  return typeof vertical === "object" ? vertical : getVerticalPack(vertical);
}
