/*
 * Checks and applies replacement texts for roles and positions. A content file first has its
 * envelope checked against the document it is meant for, then its fields against that document's
 * own schema, cut down to the fields given. The apply functions lay the checked fields over a
 * skeleton and parse the whole again. In the other direction, bundledContentFiles extracts the
 * same fields from the packaged documents. What is refused here is thrown as a RoleSchemaError
 * with the source and the field.
 */
import { isRecord } from "@quorvane-ai/kiv-util-values/guards";
import { Schema, type SchemaNode } from "@quorvane-ai/plaxen";
import { RoleSchemaError } from "../role-error.ts";
import {
  BUNDLED_POSITIONS_DIRECTORY,
  BUNDLED_ROLES_DIRECTORY,
  documentsIn,
  readYaml,
  roleFilesIn,
} from "./bundled-files.ts";
import { POSITION_SCHEMA, positionFromDocument, type PositionTemplate } from "./position.ts";
import type { Grounding, RoleDefinition } from "./role-definition.ts";
import { roleFromDocument } from "./role-from-document.ts";
import { listOf, ROLE_SCHEMA, text, texts } from "./role-schema.ts";
import { collectUnknownKeys, duplicates, resolve, withoutAbsent, type DocumentKind } from "./validate.ts";

export const ROLE_CONTENT_SCHEMA = "plenvaro.role-content/1";

/** The text layer, which the content feed may replace. Rights, actions and limits are never part of it. */
export const ROLE_CONTENT_FIELDS = [
  "name",
  "description",
  "persona",
  "grounding",
  "quick_prompts",
  "task_examples",
] as const;
export const POSITION_CONTENT_FIELDS = ["name", "description", "aliases", "persona"] as const;
const GROUNDING_CONTENT_FIELDS = ["name", "intent_terms", "cue_terms"] as const;
const FILE_KEYS = ["schema", "kind", "id", "content"];

export type GroundingContent = Pick<Grounding, "name"> & Partial<Pick<Grounding, "intent_terms" | "cue_terms">>;
export type RoleContent = Partial<Pick<RoleDefinition, Exclude<(typeof ROLE_CONTENT_FIELDS)[number], "grounding">>> & {
  grounding?: GroundingContent[];
};
export type PositionContent = Partial<Pick<PositionTemplate, (typeof POSITION_CONTENT_FIELDS)[number]>>;

export interface ContentFile<Content = RoleContent | PositionContent> {
  schema: typeof ROLE_CONTENT_SCHEMA;
  kind: DocumentKind;
  id: string;
  content: Content;
}

/**
 * Works from the outside in: schema, then addressee, then keys, and only then the content. The
 * kind and id come from the caller, so a file that names another document is refused.
 */
export function checkContentFile(
  file: unknown,
  { kind, id }: { kind: DocumentKind; id: string },
  source = "<content file>",
): RoleContent | PositionContent {
  if (!isRecord(file)) throw new RoleSchemaError(source, "", "content file must be an object");
  if (file.schema !== ROLE_CONTENT_SCHEMA) {
    throw new RoleSchemaError(source, "schema", `unsupported content schema: ${shown(file.schema)}`);
  }
  if (file.kind !== kind || file.id !== id) {
    throw new RoleSchemaError(
      source,
      "id",
      `content file is for ${shown(file.kind)}:${shown(file.id)}, not ${kind}:${id}`,
    );
  }
  const unknown = Object.keys(file).filter((key) => !FILE_KEYS.includes(key));
  refuse(source, unknown, `unknown field in content file: ${unknown.join(",")}`);
  return kind === "role" ? checkRoleContent(file.content, source) : checkPositionContent(file.content, source);
}

/** Only the fields that the content gives, checked as the whole document's `shape` checks them. */
export function checkContent(
  content: unknown,
  shape: SchemaNode,
  allowed: readonly string[],
  source: string,
  kind: DocumentKind,
): Record<string, unknown> {
  if (!isRecord(content)) throw new RoleSchemaError(source, "", `${kind} content must be an object`);
  const refusal = `field not allowed in ${kind} content`;
  // Tested on the raw keys, so a foreign field is refused even when its value is null.
  const foreign = Object.keys(content).filter((key) => !allowed.includes(key));
  refuse(source, foreign, `${refusal} (content fields only: ${allowed.join(", ")}): ${foreign.join(", ")}`);
  // Null counts as not given and leaves the packaged text in force.
  const given = presentFields(content, Object.keys(content));
  // Fields that weren't given are left out of the schema, so it can neither demand them nor fill
  // in defaults that would overwrite packaged values.
  const schema = Schema.object(presentFields(shape.dict ?? {}, Object.keys(given)) as Record<string, SchemaNode>);
  const resolved = resolve(given, schema, source);
  // The first test sees top-level keys only; this one is for keys deeper down, such as those of a
  // grounding row.
  const nested = collectUnknownKeys(resolved, schema);
  refuse(source, nested, `${refusal}: ${nested.join(", ")}`);
  return withoutAbsent(resolved) as Record<string, unknown>;
}

export function checkRoleContent(content: unknown, source = "<content>"): RoleContent {
  // Takes the place of the full schema's grounding: a row here may hold its name and two lists of
  // terms, nothing else.
  const grounding = listOf(Schema.object({ name: text, intent_terms: texts, cue_terms: texts }));
  const shape = Schema.object({ ...ROLE_SCHEMA.dict, grounding });
  const checked: RoleContent = checkContent(content, shape, ROLE_CONTENT_FIELDS, source, "role");
  if (!checked.grounding) return checked;
  // Two rows of one name can't both apply, since mergeGrounding takes the first match. Only the
  // first problem is reported.
  const [problem] = duplicates("grounding", checked.grounding, "name", "grounding");
  if (problem) throw new RoleSchemaError(source, ...problem);
  // The checked rows have an empty list for the terms that weren't given, and those have to stay as they are packaged.
  return { ...checked, grounding: roleContentOf(content as object).grounding };
}

function checkPositionContent(content: unknown, source: string): PositionContent {
  return checkContent(content, POSITION_SCHEMA, POSITION_CONTENT_FIELDS, source, "position");
}

export function mergeGrounding(
  skeleton: Pick<RoleDefinition, "grounding">,
  rows: readonly GroundingContent[],
  source: string,
): Grounding[] {
  // Comes before the merge, which goes by the skeleton's rows and would silently drop one that
  // matches none.
  for (const [index, { name }] of rows.entries()) {
    if (skeleton.grounding.some((row) => row.name === name)) continue;
    const message = `no grounding named ${name} in the role (content can only change the terms of an existing one)`;
    throw new RoleSchemaError(source, `grounding[${index}].name`, message);
  }
  // Keeps the skeleton's rows and their order. A given list replaces the old one whole: over
  // intent_terms [a] and cue_terms [b], a row that gives only intent_terms [c] results in [c] and
  // [b]. The clone keeps the result from sharing lists with either input.
  return structuredClone(skeleton.grounding.map((row) => ({ ...row, ...rows.find(({ name }) => name === row.name) })));
}

export function applyRoleContent(
  skeleton: RoleDefinition,
  content: unknown,
  source = `<content ${skeleton.id}>`,
): RoleDefinition {
  const { grounding = [], ...fields } = checkRoleContent(content, source);
  // Parsed again as a whole document, so the rules of roleFromDocument hold for the merged role
  // too. Without grounding in the content, the merge gives back the skeleton's rows.
  return roleFromDocument({ ...skeleton, ...fields, grounding: mergeGrounding(skeleton, grounding, source) }, source);
}

export function applyPositionContent(
  skeleton: PositionTemplate,
  content: unknown,
  source = `<content ${skeleton.id}>`,
): PositionTemplate {
  return positionFromDocument({ ...skeleton, ...checkPositionContent(content, source) }, source);
}

/**
 * Takes a parsed role, a raw document or a content object alike, as it only picks fields. The
 * clone lets callers change the result without touching the source.
 */
export function roleContentOf(role: object): RoleContent {
  const content: RoleContent = structuredClone(presentFields(role, ROLE_CONTENT_FIELDS));
  const grounding = content.grounding?.map((row) => presentFields(row, GROUNDING_CONTENT_FIELDS) as GroundingContent);
  return grounding ? { ...content, grounding } : content;
}

/** The text layer as it is packaged: what a content feed starts from. */
export function bundledContentFiles(): {
  roles: ContentFile<RoleContent>[];
  positions: ContentFile<PositionContent>[];
} {
  const fileOf = <Content>(kind: DocumentKind, path: string, contentOf: (document: object) => Content) => {
    const document = readYaml(path) as { id: string };
    return { schema: ROLE_CONTENT_SCHEMA, kind, id: document.id, content: contentOf(document) } as const;
  };
  return {
    roles: roleFilesIn(BUNDLED_ROLES_DIRECTORY).map((path) => fileOf("role", path, roleContentOf)),
    positions: documentsIn(BUNDLED_POSITIONS_DIRECTORY).map((path) =>
      fileOf("position", path, (document) => presentFields(document, POSITION_CONTENT_FIELDS)),
    ),
  };
}

function presentFields(record: object, fields: readonly string[]): Record<string, unknown> {
  // Empty strings and empty lists count as present; only null and undefined drop out.
  const isPresent = ([key, value]: [string, unknown]) => fields.includes(key) && value !== undefined && value !== null;
  return Object.fromEntries(Object.entries(record).filter(isPresent));
}

/**
 * Names the first offender as the field and does nothing for an empty list, so callers can pass
 * what they filtered without testing it.
 */
function refuse(source: string, [first]: readonly string[], message: string): void {
  if (first !== undefined) throw new RoleSchemaError(source, first, message);
}

function shown(value: unknown): string {
  return typeof value === "object" ? JSON.stringify(value) : String(value as string | undefined);
}
