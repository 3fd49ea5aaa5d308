/*
 * Decides which source and which models draw and edit pictures, and makes the provider for them.
 * imageRouteOf makes the whole decision and describes it for display, without a key in the result.
 * imageProviderOf starts from that same route, so the label that is shown and the model that is
 * called can't drift apart.
 */
import type { ImageUse } from "@plenvaro/api";
import {
  geminiImageProvider,
  type ImageProvider,
  openaiImageProvider,
  splitImageProvider,
} from "@plenvaro/model-gateway";
import { callerHeadersOf } from "./cloud-source.ts";
import { providerDisplayLabel } from "./labels.ts";
import { bearerEndpoint } from "./providers.ts";
import { refOf, type Selection, type UsableSource } from "./selection.ts";

type ImageVendor = "openai" | "google";

export interface ImageRoute {
  using: ImageUse;
  shape: "gemini" | "openai";
  base_url: string;
  region: string;
  cloud: boolean;
}

const VENDORS: Record<ImageVendor, { host: string; model: string; account: string }> = {
  openai: { host: "api.openai.com", model: "gpt-image-2", account: "你的 OpenAI 账号" },
  google: { host: "generativelanguage.googleapis.com", model: "gemini-nano-banana-2.1", account: "你的 Google 账号" },
};

const PRETTY_NAMES: ReadonlyMap<string, string> = new Map([
  ["gpt-image-1", "GPT Image 1"],
  ["gpt-image-2", "GPT Image 2"],
  ["gemini-nano-banana-2.1", "Nano Banana 2.1"],
]);

/**
 * Tested on the edit model, not the drawing one: "gpt-image-2" matches, "dall-e-3" doesn't.
 */
const TAKES_MASK = /^(?:gpt-image|dall-e-2)/;

/**
 * The host has to match exactly, so a relay under another name has no vendor, and neither has an
 * address that can't be parsed.
 */
export function imageVendorOf(base_url: string): ImageVendor | undefined {
  const host = URL.parse(base_url)?.hostname;
  return (["openai", "google"] as const).find((vendor) => VENDORS[vendor].host === host);
}

export function canDraw({ kind }: UsableSource): boolean {
  return kind === "openai_compatible" || kind === "plenvaro_cloud";
}

/** The chosen source; else the user's own OpenAI or Google key; else the cloud's credits. */
export function imageRouteOf(selection: Selection): ImageRoute | undefined {
  const { image } = selection.document.defaults;
  const able = selection.ordered().filter(canDraw);
  const chosen = able.find(({ id }) => id === image?.provider_id);
  const source =
    chosen ??
    able.find(({ base_url }) => imageVendorOf(base_url)) ??
    able.find(({ kind }) => kind === "plenvaro_cloud");
  if (!source) return undefined;

  const { id: provider_id, base_url, region } = source;
  const vendor = imageVendorOf(base_url);
  const cloud = source.kind === "plenvaro_cloud";
  // The models in the settings count only while their source was found among the able ones, since
  // they may mean nothing to another. A source without a known vendor starts from the OpenAI
  // model.
  const generate_model = (chosen && image?.generate) ?? VENDORS[vendor ?? "openai"].model;
  // An edit model that isn't set follows the drawing model, which lets one provider do both.
  const edit_model = (chosen && image?.edit) ?? generate_model;
  const payer = cloud ? "Plenvaro积分" : vendor ? VENDORS[vendor].account : providerDisplayLabel(source);
  // The cloud is always spoken to in the OpenAI shape, whatever its address.
  const isGoogle = vendor === "google" && !cloud;
  // A source that wasn't chosen is either the cloud or has a vendor, so `!vendor` in the next line
  // decides no further case. It leaves `vendor` defined for the `own_` name.
  const using: ImageUse = {
    source: chosen ? "chosen" : cloud || !vendor ? "cloud" : `own_${vendor}`,
    provider_id,
    label: `${payer}（${PRETTY_NAMES.get(generate_model) ?? generate_model}）`,
    generate_model,
    edit_model,
    own_key: !cloud,
    edit_mask: !isGoogle && TAKES_MASK.test(edit_model),
  };
  return { using, shape: isGoogle ? "gemini" : "openai", base_url, region, cloud };
}

export function imageProviderOf(selection: Selection): ImageProvider | undefined {
  const route = imageRouteOf(selection);
  // The route carries no key, so the source itself is looked up again for it.
  const source = route && selection.source(route.using.provider_id);
  if (!route || !source) return undefined;
  const { generate_model, edit_model, edit_mask } = route.using;
  const providerOf = (model: string): ImageProvider =>
    route.shape === "gemini"
      ? geminiImageProvider({ ref: refOf(source, model), baseUrl: source.base_url, apiKey: () => source.key })
      : openaiImageProvider({
          ref: refOf(source, model),
          ...bearerEndpoint(source),
          ...callerHeadersOf(source),
          supportsMask: edit_mask,
        });
  const drawing = providerOf(generate_model);
  // Two providers on the same source are joined only where drawing and editing use different
  // models.
  return edit_model === generate_model ? drawing : splitImageProvider(drawing, providerOf(edit_model));
}
