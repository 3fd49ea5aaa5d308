type Material = "attachment_context";
export type RuleSet = "email_agent" | "chat";
export type Materials = Readonly<Partial<Record<Material, boolean>>>;

export interface SkippedRule {
  label: string;
  needs: Material;
}

/** What a support position can see. */
const SUPPORT_MATERIALS_AVAILABLE: Materials = { attachment_context: true };

/** By rule set and label. */
const RULE_NEEDS_MATERIAL: Readonly<Record<RuleSet, ReadonlyMap<string, Material>>> = {
  email_agent: new Map([["附件", "attachment_context"]]),
  chat: new Map([["图片", "attachment_context"]]),
};

/** Takes out the rules that speak of something the position can't see. */
export function filterRulesByMaterials(
  lines: readonly string[],
  set: RuleSet,
  materials: Materials = SUPPORT_MATERIALS_AVAILABLE,
): { kept: string[]; skipped: SkippedRule[] } {
  const kept: string[] = [];
  const skipped: SkippedRule[] = [];
  for (const line of lines) {
    const label = ruleLabel(line);
    const needs = label === undefined ? undefined : RULE_NEEDS_MATERIAL[set].get(label);
    if (label === undefined || needs === undefined || materials[needs]) kept.push(line);
    else skipped.push({ label, needs });
  }
  return { kept, skipped };
}

/** "附件" of "【附件】…". */
function ruleLabel(line: string): string | undefined {
  return /^【([^】]{1,20})】/.exec(line)?.[1];
}
