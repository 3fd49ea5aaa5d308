import { LlmError } from "./llm-error.ts";

export type NormalizedApiKey =
  | { readonly ok: true; readonly value: string }
  | { readonly ok: false; readonly reason: "empty" | "header-unsafe" };

/** Takes off the blanks that come along when a key is pasted. */
export function normalizeApiKey(raw: string): NormalizedApiKey {
  const value = raw.trim();
  if (value === "") return { ok: false, reason: "empty" };
  if (/[^\t\x20-\x7e\x80-\xff]/.test(value)) return { ok: false, reason: "header-unsafe" };
  return { ok: true, value };
}

/** The usable key. `pkg` and `ref` tell the user which package read it from where. */
export function assertUsableApiKey(raw: string, pkg: string, ref: string): string {
  const key = normalizeApiKey(raw);
  if (key.ok) return key.value;
  const subject = `${pkg}: the API key resolved from ${ref}`;
  const fault =
    key.reason === "empty"
      ? `is blank; set ${ref} to the raw key (the web Models page writes it) or export it in the launching environment`
      : `contains characters no HTTP header can carry; set ${ref} to the raw key alone (the web Models page writes it)`;
  throw new LlmError(`${subject} ${fault}`, "INVALID_CREDENTIAL");
}
