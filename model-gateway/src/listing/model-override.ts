/** What a user has set for a listed model, over what the listing says. */
export interface ModelOverride {
  name?: string;
  vision?: boolean;
  maxTokens?: number;
  contextWindow?: number;
}

/** The first thing that is wrong with an override as it was typed in. */
export function overrideProblem(override: { [Member in keyof ModelOverride]?: unknown }): string | undefined {
  const { name, vision } = override;
  if (name !== undefined && (typeof name !== "string" || name === "")) return "name must be a non-empty string";
  if (vision !== undefined && typeof vision !== "boolean") return "vision must be a boolean";
  for (const member of ["maxTokens", "contextWindow"] as const) {
    const value = override[member];
    const isFine = value === undefined || (Number.isSafeInteger(value) && Number(value) > 0);
    if (!isFine) return `${member} must be a positive integer`;
  }
  return undefined;
}
