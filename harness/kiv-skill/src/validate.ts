/*
 * Checks at run time what providers and plugins hand over, since their types promise nothing about
 * the actual values. Listed candidates and full definitions share one check of their common
 * fields, which also returns the label that later messages use. A value that fails throws, and one
 * bad candidate rejects its whole listing.
 */
import { isJsonObject, isRecord } from "@quorvane-ai/kiv-util-values";
import { isSkillName, type SkillCandidate, type SkillDefinition, type SkillObservation } from "./skill.ts";

type Fields = Readonly<Record<string, unknown>>;

export function validateDefinition(skill: unknown, kind: "loaded" | "runtime"): asserts skill is SkillDefinition {
  // Anything that isn't a record is read as an empty one, so it fails with the ordinary message
  // that the name must be a string.
  const fields = isRecord(skill) ? skill : {};
  const subject = validateHead(fields, `${kind} skill`);
  requireText(fields, "content", subject);
  allowText(fields, "path", subject);
}

/** What a provider has listed, in whichever of the allowed forms. */
export function readListing(listing: unknown, provider: string): SkillObservation {
  // A provider with nothing to say counts as complete, and so does a bare array below; such
  // results may be cached.
  if (listing === undefined || listing === null) return { candidates: [], complete: true };
  if (Array.isArray(listing)) return { candidates: listing.map(readCandidate), complete: true };
  if (isRecord(listing) && Array.isArray(listing.candidates) && typeof listing.complete === "boolean") {
    return { candidates: listing.candidates.map(readCandidate), complete: listing.complete };
  }
  throw new TypeError(
    `skill provider "${provider}" returned an invalid observation: expected an array or { candidates, complete }`,
  );
}

function readCandidate(candidate: unknown): SkillCandidate {
  const fields = isRecord(candidate) ? candidate : {};
  const subject = validateHead(fields, "listed skill");
  allowText(fields, "path", subject);
  // Nothing is converted, so "1" is refused like NaN, which would make the sorting by rank
  // meaningless.
  if (!Number.isFinite(fields.rank)) throw new TypeError(`${subject} rank must be a finite number`);
  // The very same object goes on, with its locator and metadata unexamined.
  return candidate as SkillCandidate;
}

/** Checks what candidates and definitions have in common. Returns how messages name the skill. */
function validateHead(fields: Fields, kind: string): string {
  const name = requireText(fields, "name", kind);
  if (!isSkillName(name)) throw new Error(`${kind} has invalid name "${name}"`);
  const subject = `${kind} "${name}"`;
  // Just the empty string is refused here; a description of spaces passes.
  if (requireText(fields, "description", subject) === "") throw new Error(`${subject} requires a description`);
  validateInvocation(fields.invocation, subject);
  allowText(fields, "whenToUse", subject);
  requireText(fields, "source", subject);
  requireText(fields, "provider", subject);
  return subject;
}

function validateInvocation(invocation: unknown, subject: string): void {
  // No policy at all is fine, but a given one must have both flags as booleans.
  if (invocation === undefined) return;
  if (!isJsonObject(invocation)) throw new TypeError(`${subject} with a non-object invocation policy`);
  for (const key of ["modelInvocable", "userInvocable"]) {
    if (typeof invocation[key] !== "boolean") throw new TypeError(`${subject} with a non-boolean invocation.${key}`);
  }
}

function requireText(fields: Fields, key: string, subject: string): string {
  const value = fields[key];
  if (typeof value !== "string") throw new TypeError(`${subject} ${key} must be a string`);
  return value;
}

function allowText(fields: Fields, key: string, subject: string): void {
  // Undefined means left out. Null does not, and fails as a value that isn't a string.
  if (fields[key] !== undefined) requireText(fields, key, subject);
}
