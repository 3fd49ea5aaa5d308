/*
 * Turns a parsed role document into a checked role, or throws a `RoleSchemaError` that names the
 * source and one field. Panel ids and channel references are rewritten first, on raw input, so
 * that the schema and the later checks see the final values. The schema then fills in the
 * defaults, and `problemsOf` relies on them when it compares fields with each other. The English
 * persona text is settled last, on a role that has passed.
 */
import { dutyCapabilityProblems } from "@plenvaro/contracts/team";
import { badBrowserScope, CHANNEL_REF_PREFIX, expandChannelRefs } from "@plenvaro/contracts/web";
import { isRecord } from "@quorvane-ai/kiv-util-values/guards";
import { withGeneratedEn } from "../personas/generated-english.ts";
import { RoleSchemaError } from "../role-error.ts";
import { capabilitiesOf, currentPanelId, dutyPanelProblems } from "./capabilities.ts";
import type { RoleDefinition } from "./role-definition.ts";
import { ROLE_SCHEMA } from "./role-schema.ts";
import { duplicates, validate, type Problem } from "./validate.ts";

/** Checks a parsed role document. `source` names it in the error. */
export function roleFromDocument(document: unknown, source = "<object>"): RoleDefinition {
  // Neither rewrite may assume a shape yet: each hands back unchanged what it can't read, and the
  // schema refuses it afterwards.
  const expanded = withChannelHosts(withCurrentPanels(document), source);
  const role = validate(expanded, ROLE_SCHEMA, source, "role") as RoleDefinition;
  // Taking one item from the generator stops it there, so the order of the checks in `problemsOf`
  // decides which problem is reported.
  const [problem] = problemsOf(role);
  if (problem) throw new RoleSchemaError(source, ...problem);
  const persona = withGeneratedEn({ kind: "role", id: role.id }, role.persona);
  return persona === undefined ? role : { ...role, persona };
}

function withCurrentPanels(document: unknown): unknown {
  if (!isRecord(document) || !Array.isArray(document.panels)) return document;
  return { ...document, panels: document.panels.map(currentPanelId) };
}

/** The document with each "@channel" of its browser scope replaced by the hosts of that channel. */
function withChannelHosts(document: unknown, source: string): unknown {
  if (!isRecord(document) || !Array.isArray(document.browser_scope)) return document;
  const scope: unknown[] = document.browser_scope;
  // Without a reference the document passes through as it is, so entries that aren't strings are
  // left for the schema to refuse.
  if (!scope.some((entry) => typeof entry === "string" && entry.startsWith(CHANNEL_REF_PREFIX))) return document;
  const { hosts, unknown } = expandChannelRefs(scope);
  if (unknown.length > 0) throw new RoleSchemaError(source, "browser_scope", `认不出的渠道引用：${unknown.join(", ")}`);
  return { ...document, browser_scope: hosts };
}

/** What a schema can't say: how the fields of a role have to agree. */
function* problemsOf(role: RoleDefinition): Generator<Problem> {
  for (const [index, entry] of role.browser_scope.entries()) {
    const message = badBrowserScope(entry);
    if (message !== undefined) yield [`browser_scope[${index}]`, message];
  }
  yield* duplicates("actions", role.actions, "id", "action");
  yield* duplicates("grounding", role.grounding, "name", "grounding");
  yield* duplicates("skills", role.skills, "name", "skill");
  yield* duplicates("quick_prompts", role.quick_prompts, "id", "quick prompt");
  yield* duplicates("task_examples", role.task_examples, "id", "task example");
  for (const [index, { change_kind, draft_channel }] of role.actions.entries()) {
    // The two tests are equal when both fields are absent or both are present, and either case is
    // an error.
    if ((change_kind === undefined) === (draft_channel === undefined)) {
      yield [`actions[${index}]`, "must name either a change_kind or a draft_channel"];
    }
  }
  for (const [id, { initial, ceiling }] of Object.entries(role.automation)) {
    if (!role.actions.some((action) => action.id === id)) yield [`automation.${id}`, "names no action of the role"];
    // The names of the levels sort as the levels do.
    if (initial > ceiling) yield [`automation.${id}.initial`, `is above the ceiling ${ceiling}`];
  }
  // These checks look at the capabilities that `capabilitiesOf` works out. They go into a copy, so
  // the returned role keeps the list from its document.
  const duty = { ...role, capabilities: capabilitiesOf(role) };
  for (const { message } of dutyCapabilityProblems(duty)) yield ["capabilities", message];
  for (const { message } of dutyPanelProblems(duty)) yield ["panels", message];
}
