import { baseRoleId } from "@plenvaro/contracts/team";
import { emailDraftRulesText } from "@plenvaro/support-core/packs";
import type { Brand } from "../../assembly/brand.ts";
import { stagedKnowledge } from "../../knowledge/staged/feature.ts";
import { SUPPORT_ROLE_ID } from "../../mail/feature.ts";
import { packOf } from "./vertical.ts";
import { roleRules } from "../../workstation/rules/feature.ts";

/** Words in quotation marks are there to be said to customers. */
const QUOTED = /「[^」]{0,500}」|“[^”]{0,500}”|"[^"\n]{0,500}"/g;

/** What the team has told the agent, and no customer is to read. */
export async function internalInstructions(brand: Brand): Promise<string[]> {
  const { assignments } = brand.server.roles;
  const role_id =
    assignments.listByWorkspace(brand.id).find((held) => baseRoleId(held.role_id) === SUPPORT_ROLE_ID)?.role_id ??
    SUPPORT_ROLE_ID;
  const [rules, staged] = await Promise.all([brand.use(roleRules), brand.use(stagedKnowledge)]);
  const written = [
    emailDraftRulesText({ vertical: packOf(brand), use: "run" }),
    ...rules.sectionsOf(role_id).map(({ text }) => text),
    ...staged.promotedRules({ role_id }).map(({ statement }) => statement),
  ];
  return written.flatMap((text) => text.replace(QUOTED, "\n").split("\n")).filter((line) => line.trim() !== "");
}
