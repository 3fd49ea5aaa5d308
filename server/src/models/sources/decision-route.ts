/*
 * Picks the source that decisions are asked of and makes the provider for it. decisionRouteOf only
 * chooses: an own Google source, then the cloud's source, then the bare cloud link.
 * decisionProviderOf follows that choice, fetches the source again by its id for the key, and
 * connects it either to Google directly or to the cloud. A fallback route gives no provider.
 */
import {
  cloudDecisionProvider,
  type DecisionProvider,
  GEMINI_DECISION_MODEL,
  googleDecisionProvider,
} from "@plenvaro/model-gateway";
import { callerHeadersOf } from "./cloud-source.ts";
import { imageVendorOf } from "./image-route.ts";
import { bearerEndpoint } from "./providers.ts";
import { refOf, type Selection } from "./selection.ts";

export type DecisionRoute =
  | {
      route: "own_google" | "cloud";
      native: true;
      modelId: string;
      providerId: string;
      baseUrl: string;
      region: string;
    }
  | { route: "fallback"; native: false; modelId: string };

/** The user's own Google key comes first, since it costs no credits. Without a native model the default one is asked. */
export function decisionRouteOf(selection: Selection): DecisionRoute {
  const { sources } = selection;
  const preferred = selection.defaultRef();
  const google = sources.filter(
    ({ kind, base_url }) => kind !== "plenvaro_cloud" && imageVendorOf(base_url) === "google",
  );
  // With several Google sources, the one that holds the default model wins, and otherwise the
  // first of them.
  const own = google.find(({ id }) => id === preferred.provider) ?? google[0];
  const source = own ?? selection.cloud() ?? selection.bareCloud;
  if (!source) return { route: "fallback", native: false, modelId: preferred.model };
  const { id: providerId, base_url: baseUrl, region } = source;
  return {
    route: own ? "own_google" : "cloud",
    native: true,
    modelId: GEMINI_DECISION_MODEL,
    providerId,
    baseUrl,
    region,
  };
}

export function decisionProviderOf(selection: Selection): DecisionProvider | undefined {
  const route = decisionRouteOf(selection);
  // The route may have come from `bareCloud`, whose id the lookup need not know, hence the second
  // try.
  const source = route.native ? (selection.source(route.providerId) ?? selection.bareCloud) : undefined;
  if (!source) return undefined;
  const ref = refOf(source, route.modelId);
  if (route.route === "cloud")
    return cloudDecisionProvider({ ref, ...bearerEndpoint(source), ...callerHeadersOf(source) });
  return googleDecisionProvider({ ref, baseUrl: source.base_url, apiKey: () => source.key });
}
