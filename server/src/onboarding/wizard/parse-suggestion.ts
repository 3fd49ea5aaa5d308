import { isRecord } from "@quorvane-ai/kiv-util-values";

export interface RoleSuggestion {
  role_id: string;
  reason: string;
  /** The words of the owner's description that led to it. */
  quote?: string;
}

/** In the form that finishing the wizard takes back. */
export interface SuggestedPosition {
  name: string;
  role_ids: string[];
  template_id?: string;
}

export interface ParsedSuggestion {
  roles: RoleSuggestion[];
  positions?: SuggestedPosition[];
}

const ROLE_TUPLE = /\[\s*"([^"\\]*)"\s*,\s*"((?:[^"\\]|\\.)*)"\s*(?:,\s*"((?:[^"\\]|\\.)*)"\s*)?\]/g;

/** Reads a model's reply. One that was cut off still gives the roles written before the cut. */
export function parseSuggestion(text: string): ParsedSuggestion | undefined {
  const start = text.indexOf("{");
  if (start < 0) return undefined;
  let reply: unknown;
  try {
    reply = JSON.parse(text.slice(start, text.lastIndexOf("}") + 1));
  } catch {
    return salvageRoles(text.slice(start));
  }
  if (!isRecord(reply)) return undefined;
  const roles = firstList(reply.r, reply.roles)?.flatMap((entry) => roleOf(entry) ?? []);
  const positions = firstList(reply.p, reply.positions)?.flatMap((entry) => positionOf(entry) ?? []) ?? [];
  return roles && { roles, ...(positions.length > 0 && { positions }) };
}

function salvageRoles(text: string): ParsedSuggestion | undefined {
  const start = text.search(/"r"\s*:\s*\[/);
  if (start < 0) return undefined;
  const [list = ""] = text.slice(start).split(/"p"\s*:/, 1);
  const roles = [...list.matchAll(ROLE_TUPLE)].flatMap((tuple) => roleOf(tuple.slice(1)) ?? []);
  return roles.length > 0 ? { roles } : undefined;
}

function roleOf(entry: unknown): RoleSuggestion | undefined {
  const [role_id, reason, quote] = membersOf(entry, "role_id", "reason", "quote");
  if (typeof role_id !== "string" || typeof reason !== "string") return undefined;
  return { role_id, reason, ...(typeof quote === "string" && { quote }) };
}

function positionOf(entry: unknown): SuggestedPosition | undefined {
  const [name, roles, template_id] = membersOf(entry, "name", "role_ids", "template_id");
  const role_ids = firstList(roles)?.filter((id) => typeof id === "string") ?? [];
  if (typeof name !== "string" || name.trim() === "" || role_ids.length === 0) return undefined;
  return { name: name.trim(), role_ids, ...(typeof template_id === "string" && { template_id }) };
}

/** An entry is a list of its members, or an object with them under their names. */
function membersOf(entry: unknown, ...names: string[]): unknown[] {
  return firstList(entry) ?? (isRecord(entry) ? names.map((name) => entry[name]) : []);
}

function firstList(...candidates: unknown[]): unknown[] | undefined {
  return candidates.find((candidate) => Array.isArray(candidate));
}
