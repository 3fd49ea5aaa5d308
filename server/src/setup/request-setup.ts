/*
 * Answers an agent's request for a setting, which is either a registered target or a service to
 * connect. Targets are tried first and services only after them; when neither fits, the error
 * lists the targets there are. Nothing is saved here: the result carries `needs_setup` or
 * `needs_connection` along with the cleaned proposals, and tells the agent to stop.
 */
import type { JsonObject } from "@plenvaro/contracts";
import { isRecord } from "@quorvane-ai/kiv-util-values";
import type { ToolCall, ToolResult } from "@plenvaro/contracts/runs";
import { cutText } from "@plenvaro/contracts/text";
import { connectionDeskOf } from "./connection-desk.ts";
import type { SetupCards } from "./setup-cards.ts";
import type { SetupField } from "./setup-target.ts";

const REASON_CHARS = 40;
const NEXT = "这一步做完、你停下以后，会有一张卡请能定的人来填，填好会自动接着做。现在说明在等什么，然后停下。";

/** The agent's way to ask for a setting. Its answer is what makes the run end with a card. */
export async function requestSetup(cards: SetupCards, { input, request }: ToolCall): Promise<ToolResult> {
  const setting = typeof input.setting === "string" ? input.setting.trim() : "";
  const setup_why = typeof input.why === "string" ? input.why.trim() : "";
  const target = cards.target(setting) ?? cards.all().find(({ name }) => name === setting);
  if (!target) {
    // Only the service lookup uses lower case: "Shopify" is looked up as "shopify", while a
    // target's name above has to match exactly.
    const service = setting.toLowerCase();
    const connections = await connectionDeskOf(cards.brand);
    const label = connections.labelOf(service);
    if (label === undefined) {
      const known = cards.all().map(({ id, name }) => `${id}（${name}）`);
      return { status: "error", reason: `not_found：没有「${setting}」这项设置。有：${known.join("、")}。` };
    }
    if (connections.isReady(service)) return { status: "ok", data: { setting: service, state: `${label}已经连上了` } };
    return { status: "ok", data: { needs_connection: service, connection_name: label, setup_why, next: NEXT } };
  }

  const suggestions = suggestionsOf(input.suggestions);
  const isSet = await target.satisfied();
  // With at least one usable suggestion, a target that is already set goes on below and is marked
  // as a change. Without one, the agent just gets the current fields.
  if (isSet && Object.keys(suggestions).length === 0) {
    return {
      status: "ok",
      data: { setting: target.id, state: "已经设好了", fields: (await target.fields()).map(fieldView) },
    };
  }
  const who = cards.whoCan(target, request.actor.person_id);
  return {
    status: "ok",
    data: {
      needs_setup: target.id,
      setup_name: target.name,
      setup_why,
      suggestions,
      suggestion_why: reasonsOf(input.suggestions),
      ...(isSet && { change: true }),
      ...(who.length > 0 && { who_can: who.join("、") }),
      fields: (await target.fields()).map(fieldView),
      next: NEXT,
    },
  };
}

/** By field, from rows or from a plain record. */
export function suggestionsOf(given: unknown): Record<string, string> {
  const rows = Array.isArray(given)
    ? given.filter(isRecord).map(({ key, value }) => [key, value])
    : Object.entries(isRecord(given) ? given : {});
  // Blank or non-text keys and values are dropped, and on a repeated key the later row wins: "
  // city " with "Bonn", then "city" with "Kiel", gives only city = Kiel.
  return Object.fromEntries(
    rows.flatMap(([key, value]) => (isWritten(key) && isWritten(value) ? [[key.trim(), value.trim()]] : [])),
  );
}

/**
 * Reasons come from rows alone, so suggestions given as a plain record have none. A reason is kept
 * even if its row's value was dropped.
 */
export function reasonsOf(given: unknown): Record<string, string> {
  const rows = Array.isArray(given) ? given.filter(isRecord) : [];
  return Object.fromEntries(
    rows.flatMap(({ key, why }) =>
      isWritten(key) && isWritten(why) ? [[key.trim(), cutText(why.trim(), REASON_CHARS)]] : [],
    ),
  );
}

/**
 * `now` is left out when the field has no value, so the agent can tell an empty field from a
 * filled one.
 */
function fieldView({ key, label, suggested, options }: SetupField): JsonObject {
  return {
    key,
    label,
    ...(suggested && { now: suggested }),
    ...(options && { options: options.map(({ value }) => value) }),
  };
}

function isWritten(value: unknown): value is string {
  return typeof value === "string" && value.trim() !== "";
}
