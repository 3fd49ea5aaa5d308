/*
 * Builds the next settings document when a source is added, edited or removed, and leaves the one
 * it was given untouched. sourceFrom merges the typed input over the stored row and refuses what
 * may not be saved. withSource takes such a finished row and puts it into the document, while
 * withoutSource takes a row out together with the settings that point to it. Nothing is written to
 * disk here and no key passes through: withSource is only told whether a new one was given.
 */
import { ApiError, type SourceInput } from "@plenvaro/api";
import type { Server } from "../../assembly/server.ts";
import { priceFieldsFor } from "../prices/source-prices.ts";
import { ENV_PROVIDER_ID, officialChatUrl, QUORVANE_DEFAULT_MODEL } from "../sources/environment-source.ts";
import { QUORVANE_API_LABEL } from "../sources/labels.ts";
import { splitModelId, STUB_REF, SUBSCRIPTION_SOURCE_ID } from "../sources/selection.ts";
import { ANTHROPIC_NATIVE_URL, migrateAnthropicNativeConfig } from "./anthropic-migration.ts";
import type { PriceOverlay, ProviderConfig, SettingsDocument } from "./settings-document.ts";
import { withoutEntry } from "./tables.ts";

/**
 * One letter or digit, then up to 63 more characters, which makes 64 at most: "a.b-1" passes, ".a"
 * and "_a" don't. A slash has to stay out, because it parts the source id from the model in a
 * stored model id.
 */
const SOURCE_ID = /^[A-Za-z\d][\w.-]{0,63}$/;
/**
 * A row called "env", for example, would share its id with the source made from the environment,
 * and a lookup by id could not tell the two apart.
 */
const RESERVED_IDS = [ENV_PROVIDER_ID, SUBSCRIPTION_SOURCE_ID, STUB_REF.provider];

type Surroundings = Pick<Server, "env" | "clock"> & { overlay: PriceOverlay };

/** What the input leaves out stays as it was. */
export function sourceFrom(
  id: string,
  input: SourceInput,
  existing: ProviderConfig | undefined,
  { env, clock, overlay }: Surroundings,
): ProviderConfig {
  if (!SOURCE_ID.test(id)) throw refusal("来源的 id 只能用字母、数字和 . _ -，最长 64 个字符");
  if (RESERVED_IDS.includes(id)) throw refusal(`${id} 是系统留用的 id，换一个`);
  // Looks at the stored kind and not at the one in the input, so naming another kind doesn't open
  // such a row for editing.
  if (existing?.kind === "quorvane_account" || existing?.kind === "plenvaro_cloud") {
    throw refusal("这一条是登录账号得来的，不能在这里改");
  }
  const kind = input.kind ?? existing?.kind ?? "openai_compatible";
  const isQuorvane = kind === "quorvane";
  const usualUrl = isQuorvane
    ? officialChatUrl(env)
    : kind === "anthropic_compatible"
      ? ANTHROPIC_NATIVE_URL
      : undefined;
  const base_url = input.base_url ?? existing?.base_url ?? usualUrl;
  const model = input.model ?? existing?.model ?? (isQuorvane ? QUORVANE_DEFAULT_MODEL : undefined);
  // A new quorvane source can leave out both fields, an anthropic_compatible one still has to name
  // its model, and an openai_compatible one needs both.
  if (base_url === undefined || model === undefined) throw refusal("新的来源要填 base_url 和 model");

  // Another address has other models.
  const kept = existing?.base_url === base_url ? existing : undefined;
  // `||` turns an empty string into undefined, so sending "" clears the field, while leaving it
  // out keeps the stored value. A source of another kind loses both fields.
  const extraModel = (name: "embedding_model" | "transcription_model"): string | undefined =>
    kind === "openai_compatible" ? (input[name] ?? existing?.[name]) || undefined : undefined;
  // Label, region and main model outlast a change of address. What is read from `kept` doesn't:
  // the stored model lists and the note of a migration belong to the old address.
  const source: ProviderConfig = {
    id,
    kind,
    label: input.label ?? existing?.label ?? (isQuorvane ? QUORVANE_API_LABEL : id),
    base_url,
    model,
    models: input.models ?? kept?.models,
    picker_models: kept?.picker_models,
    region: input.region ?? existing?.region ?? "cn",
    ...priceFieldsFor(
      { ...input, ...pricesAfter(input, kept?.model === model ? kept : undefined), model },
      existing,
      base_url,
      overlay,
    ),
    embedding_model: extraModel("embedding_model"),
    transcription_model: extraModel("transcription_model"),
    migrated_from: kept?.migrated_from,
  };
  return migrateAnthropicNativeConfig(source, clock.now()) ?? source;
}

type Prices = Pick<SourceInput, "price_in" | "price_out" | "price_cached">;

/** Typing one price of a model leaves its other two. Without them its output, say, would count as free. */
function pricesAfter(input: SourceInput, before: Prices = {}): Prices {
  // A price of 0 counts as typed, since `??` passes over null and undefined only. With 2, 8 and 1
  // stored for in, out and cached, typing 3 for in gives 3, 8 and 1.
  const typesAny = (input.price_in ?? input.price_out ?? input.price_cached) !== undefined;
  if (!typesAny && input.price_source !== "manual") return {};
  const { price_in = before.price_in, price_out = before.price_out, price_cached = before.price_cached } = input;
  return { price_in, price_out, price_cached };
}

/** A test result goes when it no longer tells of this key, address and model. */
export function withSource(document: SettingsDocument, source: ProviderConfig, hasNewKey: boolean): SettingsDocument {
  // For a new source this is -1, and `before` is undefined. The test of `before` below matters,
  // since `with(-1, …)` would replace the last source instead of adding one.
  const place = document.providers.findIndex(({ id }) => id === source.id);
  const before = document.providers[place];
  const isSame = !hasNewKey && before?.base_url === source.base_url && before.model === source.model;
  return {
    ...document,
    providers: before ? document.providers.with(place, source) : [...document.providers, source],
    tests: isSame ? document.tests : withoutEntry(document.tests, source.id),
  };
}

/**
 * The default, the purposes and the image choice may all name the source, so each is cleared here
 * too. A default that names another source stays, and a missing table of purposes stays missing.
 */
export function withoutSource(document: SettingsDocument, id: string): SettingsDocument {
  const { defaults } = document;
  const stays = (model_id: string): boolean => splitModelId(model_id).source_id !== id;
  const purposes = Object.entries(defaults.by_purpose ?? {}).filter(([, model_id]) => stays(model_id));
  return {
    ...document,
    providers: document.providers.filter((source) => source.id !== id),
    tests: withoutEntry(document.tests, id),
    enabled_models: document.enabled_models && withoutEntry(document.enabled_models, id),
    defaults: {
      ...defaults,
      default: defaults.default !== undefined && stays(defaults.default) ? defaults.default : undefined,
      by_purpose: defaults.by_purpose && Object.fromEntries(purposes),
      image: defaults.image?.provider_id === id ? undefined : defaults.image,
    },
  };
}

function refusal(message: string): ApiError {
  return new ApiError("invalid_input", message);
}
