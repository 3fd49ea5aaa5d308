import type { RoleRule, RoleRuleBackend } from "@plenvaro/contracts/cards";
import { z } from "zod";
import type { FileOwner } from "../../assembly/server.ts";

const RoleRules = z.array(
  z.looseObject({
    id: z.string(),
    workspace_id: z.string(),
    role_id: z.string(),
    text: z.string(),
    by: z.string(),
    created_at: z.string(),
  }),
);

/** The rules as one JSON list, the one written last at its end. A damaged file is set aside, and reads as empty. */
export function createFileRoleRuleBackend(files: Pick<FileOwner, "openJsonFile">, name: string): RoleRuleBackend {
  const file = files.openJsonFile<RoleRule[]>(name, { initial: [], parse: (json) => RoleRules.parse(json) });
  const others = (id: string) => file.read().filter((rule) => rule.id !== id);
  return {
    all: () => [...file.read()],
    put: (rule) => file.write([...others(rule.id), rule]),
    remove: (id) => file.write(others(id)),
  };
}
