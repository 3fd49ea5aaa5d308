import { invalidInput } from "./kernel-error.ts";

/** What a person can stop: everything, the calls to models, or what leaves the house. */
export const HALT_SCOPES = ["all", "model", "outbound"] as const;

export type HaltScope = (typeof HALT_SCOPES)[number];

/** The scopes in a halt file. One that can't be read stops nothing. */
export function parseHaltFile(text: string | undefined): HaltScope[] {
  const scopes = scopesIn(text ?? "");
  return Array.isArray(scopes) ? [...new Set(scopes.filter(isHaltScope))] : [];
}

export function isDamagedHaltFile(text: string): boolean {
  return !Array.isArray(scopesIn(text));
}

function scopesIn(text: string): unknown {
  try {
    return (JSON.parse(text) as { scopes?: unknown } | null)?.scopes;
  } catch {
    // The shell owns the file, and writes it anew with the next change.
    return undefined;
  }
}

/** The scopes in `PLENVARO_HALT`. A word that is none must not pass for a brake that holds. */
export function parseHaltEnv(env: Record<string, string | undefined>): HaltScope[] {
  const words = (env.PLENVARO_HALT ?? "").split(",").map((word) => word.trim());
  return words
    .filter((word) => word !== "")
    .map((word) => {
      const scope = word.toLowerCase();
      if (isHaltScope(scope)) return scope;
      const expected = HALT_SCOPES.join(" | ");
      throw invalidInput(`PLENVARO_HALT contains an unknown scope ${JSON.stringify(word)}; expected ${expected}`);
    });
}

export function isHalted(scopes: readonly HaltScope[], scope: HaltScope): boolean {
  return scopes.includes("all") || scopes.includes(scope);
}

function isHaltScope(value: unknown): value is HaltScope {
  return (HALT_SCOPES as readonly unknown[]).includes(value);
}
