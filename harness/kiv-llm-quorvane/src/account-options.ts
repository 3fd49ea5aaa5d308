/*
 * Turns the settings for access by account into checked options. The connection part is resolved
 * first, because the address of the model listing is derived from its base URL. The account's
 * listing supplies the models, so settings can't name a catalogue, only change single models by
 * id. Each such change is checked as if it were a whole model, but kept as the partial change it
 * is.
 */
import type { LaunchEnvironment } from "@quorvane-ai/kiv-launch-environment";
import { Schema } from "@quorvane-ai/plaxen";
import type { ListingSource } from "./api-key-options.ts";
import { type CatalogueModel, modelFields, resolveCatalogue, withoutAbsent } from "./catalogue.ts";
import {
  connectionFields,
  type ConnectionOptions,
  resolveConnectionOptions,
  type SettingsInput,
} from "./connection.ts";
import { listingUrl } from "./listing-request.ts";
import { listingFields, resolveListingTiming } from "./listing-timing.ts";

export const ACCOUNT_OWNER = "llm-quorvane-account";

const { models: _, ...accountConnectionFields } = connectionFields;

export const AccountSettings = Schema.object({
  ...accountConnectionFields,
  ...listingFields,
  modelOverrides: Schema.dict(Schema.object(modelFields).required())
    .default({})
    .description("Changes to single models of the account, by model id."),
}).default({});

export type ModelOverride = Partial<Omit<CatalogueModel, "id">>;

export interface AccountOptions {
  readonly protocol: ConnectionOptions;
  /** Where the models come from. */
  readonly catalog: ListingSource;
  readonly modelOverrides: ReadonlyMap<string, ModelOverride>;
}

export function resolveAccountOptions(
  settings: SettingsInput<typeof AccountSettings>,
  environment: LaunchEnvironment,
): AccountOptions {
  // Tests for the key and not its value, so even an undefined models is refused. Doing it first
  // keeps the member from reaching resolveConnectionOptions among the others.
  if (Object.hasOwn(settings, "models")) {
    throw new Error(
      `${ACCOUNT_OWNER}: models is no longer configurable; the account /models listing supplies the catalog. Remove models from this entry and adjust single models with modelOverrides.<model id>`,
    );
  }
  const { modelsTimeoutMs, modelsMaxAgeMs, modelOverrides, ...others } = settings;
  const timing = resolveListingTiming({ modelsTimeoutMs, modelsMaxAgeMs }, ACCOUNT_OWNER);
  const protocol = resolveConnectionOptions(others, environment);
  // A missing dictionary gives an empty map, and an id whose value is null gives an override that
  // changes nothing.
  const overrides = Object.entries(modelOverrides ?? {}).map(
    ([id, override]) => [id, resolveOverride(id, override ?? {})] as const,
  );
  return {
    protocol,
    catalog: { url: listingUrl(protocol.baseURL), ...timing },
    modelOverrides: new Map(overrides),
  };
}

function resolveOverride(id: string, override: object): ModelOverride {
  if (id === "") throw new Error(`${ACCOUNT_OWNER}: modelOverrides keys must be non-empty model ids`);
  if (Object.hasOwn(override, "id")) {
    throw new Error(`${ACCOUNT_OWNER}: modelOverrides.${id} sets "id", which is its key`);
  }
  const set = Object.entries(withoutAbsent(override));
  // An empty list counts as not set. resolveCatalogue reads [] as text only, so { inputModalities:
  // [], imagePixelBudget: "low" } would otherwise fail for having image limits.
  const kept = Object.fromEntries(set.filter(([, value]) => !Array.isArray(value) || value.length > 0));
  // Runs for its errors alone; the result is dropped. Since kept is spread after the default, an
  // override that sets ["text"] together with an image limit still fails.
  try {
    // What the account's model can read isn't known yet: limits for images may be set.
    resolveCatalogue([{ inputModalities: ["text", "image"], ...kept, id }]);
  } catch (cause) {
    const fault = Error.isError(cause) ? cause.message : String(cause);
    throw new Error(`${ACCOUNT_OWNER}: modelOverrides.${id} is invalid: ${fault}`, { cause });
  }
  // Returned without the modalities assumed for the check, so an override never claims image input
  // that nobody configured.
  return kept;
}
