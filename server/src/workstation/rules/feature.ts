import { defineFeature, type Feature } from "../../assembly/feature.ts";
import type { RoleRules } from "./role-rules.ts";

const RULES_FILE = "role-rules.json";

/** The rules that people have approved for a role. Every run asks for them, so they load without the desk. */
export const roleRules: Feature<RoleRules, undefined> = defineFeature({
  name: "role-rules",
  files: { [RULES_FILE]: { of: "brand" } },
  async install(brand): Promise<RoleRules> {
    const { createRoleRules } = await import("./role-rules.ts");
    return createRoleRules(brand, RULES_FILE);
  },
  runs: { sections: (rules, { role }) => rules.sectionsOf(role.id) },
  listeners: { "approval.decided": (rules, { subject }) => subject && rules.learnFrom(subject.id) },
});
