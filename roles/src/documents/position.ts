import { Schema } from "@quorvane-ai/plaxen";
import { withGeneratedEn } from "../personas/generated-english.ts";
import { RoleSchemaError } from "../role-error.ts";
import type { LocalizedText, Persona } from "./role-definition.ts";
import { listOf, localizedText, optionalText, PERSONA, text, texts, VERSION } from "./role-schema.ts";
import { duplicates, validate } from "./validate.ts";

export interface PositionDuty {
  role: string;
  /** Whoever takes the position gets it without asking. */
  default?: boolean;
}

/** An AI post in a brand's team, made of duties. */
export interface PositionTemplate {
  id: string;
  version: string;
  name: LocalizedText;
  description?: string;
  /** What else people call it. */
  aliases: string[];
  /** In display order. */
  roles: PositionDuty[];
  source: "bundled" | "custom";
  icon?: string;
  persona?: Persona;
}

export const POSITION_SCHEMA = Schema.object({
  id: text.pattern(/^[a-z][a-z0-9-]*$/),
  version: VERSION,
  name: localizedText,
  description: optionalText,
  aliases: texts,
  roles: listOf(Schema.object({ role: text, default: Schema.boolean() })),
  source: Schema.union(["bundled", "custom"]).default("bundled"),
  icon: optionalText,
  persona: PERSONA,
}).required();

/** Checks a parsed position document. `source` names it in the error. */
export function positionFromDocument(document: unknown, source = "<object>"): PositionTemplate {
  const position = validate(document, POSITION_SCHEMA, source, "position") as PositionTemplate;
  const [problem] = duplicates("roles", position.roles, "role", "duty");
  if (problem) throw new RoleSchemaError(source, ...problem);
  const persona = withGeneratedEn({ kind: "position", id: position.id }, position.persona);
  return persona === undefined ? position : { ...position, persona };
}
