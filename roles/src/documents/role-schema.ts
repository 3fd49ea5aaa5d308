/*
 * Declares what a role document may contain, built up from small pieces to `ROLE_SCHEMA`; the
 * position schema reuses several of those pieces. Defaults stand beside the fields, so code behind
 * `validate` can read lists and settings without testing for their absence. Rules that span
 * several fields aren't expressed here but in `problemsOf`.
 */
import { SENSITIVITIES } from "@plenvaro/data/sensitivity";
import { Schema, type SchemaNode } from "@quorvane-ai/plaxen";

const { object, union } = Schema;

/**
 * The field may be left out, but an empty string is refused.
 */
export const optionalText = Schema.string().min(1);
export const text = optionalText.required();
/**
 * A missing list becomes an empty one, while an absent item inside a list is an error.
 */
export const listOf = (item: SchemaNode) => Schema.array(item.required()).default([]);
export const texts = listOf(text);
export const localizedText = object({ zh: text, en: text }).required();
/**
 * Exactly three numeric parts: "1.2.0" passes, "1.2" and "1.2.0-beta" don't.
 */
export const VERSION = text.pattern(/^\d+\.\d+\.\d+$/);
export const PERSONA = union([Schema.string(), object({ zh: Schema.string(), en: Schema.string() })]);
const level = union(["L1", "L2", "L3"]);

const SCOPE = object({
  domain: text,
  ops: Schema.array(text).min(1).required(),
  range: union(["workspace", "own", "assigned"]).required(),
  max_sensitivity: union(SENSITIVITIES).required(),
});

const MANDATE = object({
  caps: Schema.dict(Schema.any().required()).default({}),
  per_change_limits: object({ max_items: Schema.natural(), no_repeat_target_field: Schema.boolean() }),
  window: object({ max_count: Schema.natural().required(), days: Schema.natural().min(1) }),
});

/**
 * Both `change_kind` and `draft_channel` are optional here; `problemsOf` demands exactly one of
 * them.
 */
const ACTION = object({
  id: text,
  description: optionalText,
  change_kind: optionalText,
  draft_channel: optionalText,
  target: optionalText,
  risk_class: union(["low", "medium", "high"]).required(),
  mandate: MANDATE.default({}),
  route_to: union(["role_holder", "scope_manager", "owner"]).default("role_holder"),
});

/**
 * The ceiling has to be stated. An entry with just `ceiling: "L2"` starts at "L1", has no hard
 * ceiling and needs an adoption rate of 0.9.
 */
const AUTOMATION = object({
  initial: level.default("L1"),
  ceiling: level.required(),
  hard_ceiling: Schema.boolean().default(false),
  promotion: object({ adoption_rate_min: Schema.number().min(0).max(1).default(0.9) }).default({}),
});

/** Declares every field of a `RoleDefinition`, and a document may have no other. */
export const ROLE_SCHEMA = object({
  id: text.pattern(/^[a-z][a-z0-9-]*\.[a-z0-9][a-z0-9_-]*(@\d+)?$/),
  version: VERSION,
  name: localizedText,
  description: text,
  domain: text,
  status: union(["planned"]),
  source: union(["bundled", "custom"]),
  persona: PERSONA,
  scopes: listOf(SCOPE),
  actions: listOf(ACTION),
  automation: Schema.dict(AUTOMATION.required()).default({}),
  thresholds: Schema.dict(Schema.number().required()).default({}),
  web_tools: listOf(union(["web_search", "web_fetch"])),
  browser_scope: listOf(Schema.string()),
  browser_extension: object({ uses: texts }),
  mode: union(["browser"]),
  panels: texts,
  capabilities: texts,
  skills: listOf(
    object({ name: text, min_version: optionalText, load: union(["always", "on_demand"]).default("on_demand") }),
  ),
  grounding: listOf(object({ name: text, intent_terms: texts, cue_terms: texts, tool: optionalText })),
  quick_prompts: listOf(
    object({ id: text, kind: union(["ask", "task", "review"]).default("ask"), label: localizedText, prompt: text }),
  ),
  task_examples: listOf(object({ id: text, title: localizedText, description: text })),
}).required();
