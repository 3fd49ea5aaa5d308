/*
 * Presents ChatGPT subscriptions to the gateway as one more source with a provider behind it. The
 * source entry is worked out from the live catalogue, the settings' enabled list and the owner's
 * preferred model. The provider checks that the person is signed in, hands the call to the
 * subscription, and turns what that throws into the gateway's own errors.
 */
import { SubscriptionChatError } from "@plenvaro/kiv-adapter";
import { GatewayError, type ModelProvider, type ModelRef, ProviderError } from "@plenvaro/model-gateway";
import type { SettingsDocument } from "../settings/settings-document.ts";
import { SUBSCRIPTION_SIGN_IN_MESSAGE, type Subscription } from "../subscription/subscription.ts";
import { SUBSCRIPTION_SOURCE_LABEL } from "./labels.ts";
import { SUBSCRIPTION_SOURCE_ID, type UsableSource } from "./selection.ts";

const SUBSCRIPTION_EXPIRED_MESSAGE = "ChatGPT 订阅的登录过期了。重新登录一次就能接着用。";
const SUBSCRIPTION_RATE_LIMITED_MESSAGE = "ChatGPT 订阅这会儿用到上限了。过一会儿再试，或者换一个模型。";

/** It is there while somebody is signed in, and is never stored. Its main model is the one that the owner prefers. */
export function subscriptionSource(
  subscription: Subscription,
  document: SettingsDocument,
  owner_id: string | undefined,
): UsableSource {
  const catalogue = subscription.catalog().map(({ id }) => id);
  const preferred = subscription.defaultModel(owner_id);
  const enabled = document.enabled_models?.[SUBSCRIPTION_SOURCE_ID]?.enabled;
  // Without an enabled list everything passes, and the preferred model passes even when the list
  // leaves it out. Catalogue a, b, c with b enabled and c preferred gives b and c, and c becomes
  // the main model.
  const usable = catalogue.filter((model) => !enabled || enabled.includes(model) || model === preferred);
  // `models` carries the whole catalogue, not just the usable part, so a model that is switched
  // off can still be resolved by its id.
  return {
    id: SUBSCRIPTION_SOURCE_ID,
    kind: "openai-codex",
    label: SUBSCRIPTION_SOURCE_LABEL,
    base_url: subscription.baseUrl,
    model: usable.includes(preferred) ? preferred : (usable[0] ?? catalogue[0] ?? preferred),
    ...(catalogue.length > 0 && { models: catalogue }),
    region: "global",
    price_in: 0,
    price_out: 0,
    price_cached: 0,
    key: "",
  };
}

/** Each call runs on the subscription of its own person, and one that names nobody on the owner's. */
export function subscriptionProvider(
  subscription: Subscription,
  ref: ModelRef,
  ownerId: () => string | undefined,
): ModelProvider {
  return {
    ref,
    supports_tool_choice: true,
    // The owner is looked up anew for each call. With neither a person nor an owner, the answer is
    // false.
    serves: ({ person_id = ownerId() }) => person_id !== undefined && subscription.signedIn(person_id),
    async complete({ meta, ...request }) {
      try {
        // The `await` matters: without it a rejection would pass this `catch` by and reach the
        // gateway untranslated.
        return await subscription.complete(meta.person_id ?? ownerId(), { ...request, model: ref.model });
      } catch (error) {
        throw subscriptionGatewayError(error);
      }
    },
  };
}

/** Its details let the workstation offer the sign-in. */
function subscriptionGatewayError(error: unknown): unknown {
  const isGateways = error instanceof GatewayError || error instanceof ProviderError;
  // Cancellations and the gateway's own errors pass through unchanged, so callers can still
  // recognise them.
  if (!(error instanceof Error) || error.name === "AbortError" || isGateways) return error;
  if (!(error instanceof SubscriptionChatError)) return new ProviderError(error.message);
  const { kind, message, status } = error;
  const details = { subscription: kind };
  if (kind === "sign_in") return new GatewayError("unauthenticated", SUBSCRIPTION_SIGN_IN_MESSAGE, details);
  if (kind === "expired") return new GatewayError("unauthenticated", SUBSCRIPTION_EXPIRED_MESSAGE, details);
  if (kind === "rate_limited") return new GatewayError("rate_limited", SUBSCRIPTION_RATE_LIMITED_MESSAGE, details);
  // Other kinds, such as a refused model, keep their message and status.
  return new ProviderError(message, { status });
}
