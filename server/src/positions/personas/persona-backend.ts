/*
 * Keeps persona overrides as rows in one JSON file and checks their shape when the file is parsed.
 * Both writes rebuild the whole list without the subject's old row, and that is what holds it to
 * one row for a subject.
 */
import type { JsonFile, JsonFileForm } from "@plenvaro/core";
import type { PersonaOverride, PersonaSubject } from "@plenvaro/roles";
import { personaKey } from "@plenvaro/roles/personas";
import { isRecord } from "@quorvane-ai/kiv-util-values";

export interface PersonaRow extends PersonaOverride {
  subject: PersonaSubject;
}

/** At most one row for a subject. */
export interface PersonaBackend {
  /** Sorted by key. */
  all(): PersonaRow[];
  put(row: PersonaRow): void;
  remove(subject: PersonaSubject): void;
}

export const PERSONA_FILE_FORM: JsonFileForm<PersonaRow[]> = {
  initial: [],
  parse(json) {
    // One malformed row rejects the whole list; it is not skipped.
    if (!Array.isArray(json) || !json.every(isRow)) throw new Error("It is not a list of persona overrides.");
    return json;
  },
};

export function createFilePersonaBackend(file: JsonFile<PersonaRow[]>): PersonaBackend {
  const without = (subject: PersonaSubject) => file.read().filter((row) => keyOf(row) !== personaKey(subject));
  return {
    all: () => file.read().toSorted((a, b) => keyOf(a).localeCompare(keyOf(b))),
    put: (row) => file.write([...without(row.subject), row]),
    remove: (subject) => file.write(without(subject)),
  };
}

export function isPersona(value: unknown): value is PersonaOverride["text"] {
  if (!isRecord(value)) return typeof value === "string";
  // Either language may be missing, so `{ zh: "x" }` and even `{}` pass, while `{ zh: 1 }` does
  // not.
  return [value.zh, value.en].every((text) => text === undefined || typeof text === "string");
}

/**
 * Checks just the subject and the text. The sections and the stamp of a row are taken as they
 * come.
 */
function isRow(row: unknown): row is PersonaRow {
  if (!isRecord(row) || !isRecord(row.subject) || !isPersona(row.text)) return false;
  return (row.subject.kind === "role" || row.subject.kind === "position") && typeof row.subject.id === "string";
}

function keyOf({ subject }: PersonaRow): string {
  return personaKey(subject);
}
