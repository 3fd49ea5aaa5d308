/*
 * Keeps the standing rules of roles in a replaceable backend, and turns those of one role in one
 * workspace into a prompt section. The book holds no rules itself: its reads start from the
 * backend's `all()` and narrow the result. Adding is idempotent per source card, whereas `put`
 * writes unconditionally.
 */
import type { PromptSection } from "../runs/run-request.ts";
import { type RoleRule, roleRulesSection } from "./role-rules.ts";

export interface RoleRuleBackend {
  all(): RoleRule[];
  /** Inserts the rule, or replaces the one with its id. */
  put(rule: RoleRule): void;
  remove(id: string): void;
}

export interface RoleRuleBook {
  /** Oldest first. */
  list(workspace_id: string, role_id: string): RoleRule[];
  get(id: string): RoleRule | undefined;
  /** A card makes one rule, however often its approval is heard. */
  add(rule: RoleRule): { rule: RoleRule; added: boolean };
  put(rule: RoleRule): void;
  remove(id: string): RoleRule | undefined;
  section(workspace_id: string, role_id: string, lang?: string): PromptSection | undefined;
}

export function createMemoryRoleRuleBackend(): RoleRuleBackend {
  const byId = new Map<string, RoleRule>();
  return {
    // Copied on the way out as on the way in, so altering a rule in hand leaves the stored one as
    // it was.
    all: () => Array.from(byId.values(), (rule) => ({ ...rule })),
    put: (rule) => void byId.set(rule.id, { ...rule }),
    remove: (id) => void byId.delete(id),
  };
}

export function createRoleRuleBook(backend = createMemoryRoleRuleBackend()): RoleRuleBook {
  const get = (id: string) => backend.all().find((rule) => rule.id === id);
  const list = (workspace_id: string, role_id: string) =>
    backend
      .all()
      .filter((rule) => rule.workspace_id === workspace_id && rule.role_id === role_id)
      .sort((a, b) => compareTexts(a.created_at, b.created_at) || compareTexts(a.id, b.id));

  return {
    list,
    get,
    add(rule) {
      const card = rule.source_card_id;
      // A rule without a source card skips this check. For a known card the stored rule wins, and
      // the new id and text are dropped.
      const stored = card ? backend.all().find(({ source_card_id }) => source_card_id === card) : undefined;
      if (stored) return { rule: stored, added: false };
      backend.put(rule);
      return { rule, added: true };
    },
    put: (rule) => backend.put(rule),
    remove(id) {
      const rule = get(id);
      if (rule) backend.remove(id);
      return rule;
    },
    section: (workspace_id, role_id, lang) => roleRulesSection(list(workspace_id, role_id), lang),
  };
}

function compareTexts(a: string, b: string): number {
  // Gives -1, 0 or 1: "a" against "b" is 0 - 1. Equal times give 0, so `list` goes on to the id.
  return Number(a > b) - Number(a < b);
}
