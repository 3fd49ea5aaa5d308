import { createHash } from "node:crypto";
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { isRecord } from "@quorvane-ai/kiv-util-values/guards";
import type { Persona } from "../documents/role-definition.ts";
import { ownTexts, personaKey, type PersonaSubject } from "./persona-text.ts";

/** By persona key: the English text, and the digest of the Chinese that it was made from. */
export type GeneratedPersonaEn = ReadonlyMap<string, { zh_hash: string; en: string }>;

const GENERATED_FILE = join(import.meta.dirname, "../../bundled/personas.en.json");

let last: { file: string; rows: GeneratedPersonaEn } | undefined;

export function personaDigest(zh: string): string {
  return createHash("sha256").update(zh.trim()).digest("hex").slice(0, 16);
}

export function loadGeneratedPersonaEn(file = GENERATED_FILE): GeneratedPersonaEn {
  if (last?.file !== file) last = { file, rows: new Map(rowsIn(file)) };
  return last.rows;
}

function* rowsIn(file: string): Generator<[string, { zh_hash: string; en: string }]> {
  let document: unknown;
  try {
    document = JSON.parse(readFileSync(file, "utf8"));
  } catch {
    // Without the file every persona is still there in Chinese, which is what a missing English text falls back to.
    return;
  }
  if (!isRecord(document) || !isRecord(document.entries)) return;
  for (const [key, row] of Object.entries(document.entries)) {
    if (!isRecord(row) || typeof row.zh_hash !== "string" || typeof row.en !== "string") continue;
    yield [key, { zh_hash: row.zh_hash, en: row.en }];
  }
}

/** The generated English is used only while the Chinese is the one that it was made from. */
export function withGeneratedEn(
  subject: PersonaSubject,
  persona: Persona | undefined,
  generated = loadGeneratedPersonaEn(),
): Persona | undefined {
  if (typeof persona !== "object") return persona;
  const { zh, en } = ownTexts(persona);
  const row = generated.get(personaKey(subject));
  return { zh, en: zh.trim() !== "" && row?.zh_hash === personaDigest(zh) ? row.en : en };
}
