/*
 * Asks the subscription's endpoint for its models and turns the rows into `Model` values. Rows
 * without a slug, or with a visibility other than "list", are dropped. The others are laid over
 * the model assumed for their id, so a sparse row still gives a complete entry.
 */
import type { JsonObject } from "@quorvane-ai/kiv-util-values";
import { malformed } from "../client-error.ts";
import { endpointUrl, fetchObject, type HttpOptions } from "../http.ts";
import { countOf, objectsOf, textOf } from "../json-members.ts";
import { type Model, THINKING_LEVELS } from "../model.ts";
import { subscriptionHeaders } from "../sign-in/subscription-token.ts";

/** The models that an account may use. `assumedOf` tells what its row leaves out. */
export async function fetchListing(
  baseUrl: string,
  assumedOf: (id: string) => Model,
  token: string,
  http: HttpOptions,
): Promise<Model[]> {
  const url = endpointUrl(baseUrl, "/codex/models");
  const { models } = await fetchObject({ ...http, url, headers: subscriptionHeaders(token), secrets: [token] });
  // Throwing keeps a broken answer apart from a valid list that happens to be empty.
  if (!Array.isArray(models)) throw malformed("it holds no list of models");
  return objectsOf(models)
    .filter(({ slug, visibility = "list" }) => textOf(slug) !== "" && visibility === "list")
    .map((row) => listedModel(assumedOf(textOf(row.slug)), row));
}

function listedModel(assumed: Model, row: JsonObject): Model {
  const { input_modalities: inputs, supported_reasoning_levels: levels } = row;
  const efforts = objectsOf(levels).map(({ effort }) => effort);
  // `||` makes an empty name or a count of 0 fall back too. An array replaces the assumed list,
  // even when it is empty, but can't bring unknown kinds: with `["text", "image"]` assumed,
  // `["audio", "image"]` gives `["image"]`.
  return {
    ...assumed,
    name: textOf(row.display_name) || assumed.name,
    contextWindow: countOf(row.context_window) || assumed.contextWindow,
    ...(Array.isArray(inputs) && { input: assumed.input.filter((kind) => inputs.includes(kind)) }),
    ...(Array.isArray(levels) && { thinkingLevels: THINKING_LEVELS.filter((level) => efforts.includes(level)) }),
  };
}
