import type { RetiredSwap, SettingsDocument } from "../settings/settings-document.ts";

/** A swap is told of for this long. */
const SWAP_SHOWN_MS = 14 * 24 * 3_600_000;

/** Models that their vendors have switched off, with the successors that the vendors name. */
const SUCCESSORS: ReadonlyMap<string, string> = new Map([
  ["claude-3-5-sonnet-20240620", "claude-sonnet-4-5"],
  ["claude-3-5-sonnet-20241022", "claude-sonnet-4-5"],
  ["gemini-1.5-flash", "gemini-2.5-flash"],
  ["gemini-1.5-pro", "gemini-2.5-pro"],
  ["gpt-4.5-preview", "gpt-4.1"],
]);

/** A relay may go on serving a model under a name that its vendor has retired. */
const VENDOR_HOSTS = ["api.anthropic.com", "generativelanguage.googleapis.com", "api.openai.com"];

export function isSwapLive({ at }: { at: string }, now: string): boolean {
  return Date.parse(now) - Date.parse(at) < SWAP_SHOWN_MS;
}

/** Puts successors in the place of retired main, default and purpose models, and keeps a record of each. */
export function swapRetiredModels(document: SettingsDocument, at: string): SettingsDocument {
  const direct = document.providers.filter(({ base_url }) =>
    VENDOR_HOSTS.includes(URL.parse(base_url)?.hostname ?? ""),
  );
  return direct.reduce(
    (changed, { id }) =>
      SUCCESSORS.entries().reduce((next, [from, to]) => swapped(next, { provider_id: id, from, to, at }), changed),
    document,
  );
}

/** The swaps that are still worth showing. */
export function retiredSwaps(document: SettingsDocument, now: string): RetiredSwap[] {
  const { providers, defaults, retired_swaps = [] } = document;
  return retired_swaps.filter((swap) => {
    if (!providers.some(({ id }) => id === swap.provider_id) || !isSwapLive(swap, now)) return false;
    return swap.to_default ? defaults.default === undefined : isInUse(document, swap.provider_id, swap.to);
  });
}

function swapped(document: SettingsDocument, swap: RetiredSwap): SettingsDocument {
  const { provider_id, from, to } = swap;
  if (!isInUse(document, provider_id, from)) return document;
  const { providers, defaults, retired_swaps = [] } = document;
  const nameOf = (model: string): string => (model === from ? to : model);
  const idOf = (id: string): string => (id === `${provider_id}/${from}` ? `${provider_id}/${to}` : id);
  const purposes = Object.entries(defaults.by_purpose ?? {}).map(([purpose, id]): [string, string] => [
    purpose,
    idOf(id),
  ]);
  return {
    ...document,
    providers: providers.map((source) => {
      if (source.id !== provider_id) return source;
      const { model, models, picker_models } = source;
      return {
        ...source,
        model: nameOf(model),
        models: models?.map(nameOf),
        picker_models: picker_models?.map(nameOf),
      };
    }),
    defaults: {
      ...defaults,
      default: defaults.default && idOf(defaults.default),
      by_purpose: Object.fromEntries(purposes),
    },
    retired_swaps: [...retired_swaps, swap],
  };
}

function isInUse({ providers, defaults }: SettingsDocument, provider_id: string, model: string): boolean {
  const chosen = [defaults.default, ...Object.values(defaults.by_purpose ?? {})];
  return (
    providers.some((source) => source.id === provider_id && source.model === model) ||
    chosen.includes(`${provider_id}/${model}`)
  );
}
