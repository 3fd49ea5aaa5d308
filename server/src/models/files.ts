import { isRecord } from "@quorvane-ai/kiv-util-values";
import type { JsonShare } from "../assembly/feature.ts";

export const MODELS_FILE = "models.json";
/** Which brands follow their company's model settings. */
export const BRANDS_FILE = "brands.json";
/** The cloud's price list as it was last fetched. */
export const RATE_CARD_FILE = "cloud-pricing.json";
export const SUBSCRIPTION_FILE = "subscription.json";
export const SUBSCRIPTION_CHOICES_FILE = "subscription-models.json";

const choicesIn = (json: unknown) => (isRecord(json) && isRecord(json.inherit_org) ? json.inherit_org : {});

/** Of `BRANDS_FILE`: whether the brand follows its company's models. */
export const BRANDS_SHARE: JsonShare = {
  take(json, workspace_id) {
    const inherits = choicesIn(json)[workspace_id];
    return typeof inherits === "boolean" ? { version: 1, inherit_org: { [workspace_id]: inherits } } : undefined;
  },
  put: (json, share) => ({ version: 1, inherit_org: { ...choicesIn(json), ...choicesIn(share) } }),
};
