/*
 * Defines what is known about a model and checks lists of models that come from configuration. The
 * field schemas stand apart from the id, so that the account settings can use them for overrides,
 * where the id is the key. resolveCatalogue applies the schema first and then the rules that a
 * schema of single fields doesn't cover: ids that are unique and not empty, and image limits only
 * for models that read images.
 */
import type { InputModality, ModelInfo } from "@quorvane-ai/kiv-llm";
import { Schema } from "@quorvane-ai/plaxen";

/** What a provider knows about one of its models. */
export interface CatalogueModel {
  readonly id: string;
  readonly name?: string;
  readonly contextWindow?: number;
  /** The most tokens of one answer. */
  readonly maxTokens?: number;
  readonly inputModalities: readonly InputModality[];
  /** The most pixels at which an image is sent; "low" is enough to recognise what it shows. */
  readonly imagePixelBudget?: number | "low";
  readonly maxRequestImageBytes?: number;
  readonly systemPromptUpdate?: ModelInfo["systemPromptUpdate"];
  readonly toolUpdate?: ModelInfo["toolUpdate"];
}

/**
 * Whole numbers from 1 up; 0 is refused. Pixels and bytes use it too.
 */
const tokens = () => Schema.natural().min(1);

export const modelFields = {
  name: Schema.string().description("How people see the model."),
  contextWindow: tokens().description("How many tokens a conversation may have."),
  maxTokens: tokens().description("How many tokens an answer may have."),
  inputModalities: Schema.array(Schema.union(["text", "image"]).required()).description("What the model can read."),
  imagePixelBudget: Schema.union([tokens(), "low"]).description('The most pixels of an image, or "low".'),
  maxRequestImageBytes: tokens().description("The most bytes of an image."),
  systemPromptUpdate: Schema.union(["in-history"]).description("Whether instructions may change on the way."),
  toolUpdate: Schema.union(["in-history", "addition-only"]).description("Whether tools may change on the way."),
};

const Catalogue = Schema.array(Schema.object({ id: Schema.string().required(), ...modelFields }).required()).required();

/** The models as configured, checked. Members without a value are left out. */
export function resolveCatalogue(models: unknown): readonly CatalogueModel[] {
  // The schema gets a copy, so the caller's objects stay untouched, frozen or not.
  const entries = Catalogue(structuredClone(models)).map(({ inputModalities, ...entry }): CatalogueModel => {
    // Missing, null and empty all mean text only.
    const modalities: readonly InputModality[] = inputModalities?.length ? inputModalities : ["text"];
    return { ...(withoutAbsent(entry) as { id: string }), inputModalities: modalities };
  });
  for (const [position, { id, inputModalities, imagePixelBudget, maxRequestImageBytes }] of entries.entries()) {
    if (id === "") throw new Error("a model needs a non-empty id");
    // Finds the first entry with this id. For a, b, a the third entry, at position 2, finds
    // position 0 and is refused.
    if (entries.findIndex((entry) => entry.id === id) !== position) throw new Error(`model "${id}" is listed twice`);
    const hasImageLimits = imagePixelBudget !== undefined || maxRequestImageBytes !== undefined;
    // Runs after the default was filled in, so a model with an image limit and no inputModalities
    // fails here.
    if (hasImageLimits && !inputModalities.includes("image")) {
      throw new Error(`model "${id}" has limits for images but takes no image input`);
    }
  }
  return entries;
}

/** A configuration may hold null where nothing was entered. */
export function withoutAbsent<T extends object>(members: T): Partial<T> {
  // The loose comparison drops null and undefined alike, but keeps 0, false and empty strings.
  return Object.fromEntries(Object.entries(members).filter(([, value]) => value != null)) as Partial<T>;
}
