import { waitFor } from "@quorvane-ai/kiv-util-values";
import { GatewayError } from "../errors.ts";
import type { ModelProvider } from "../provider.ts";
import type { CatalogRoute, ModelRefusal, QuorvaneModelCatalog } from "./model-catalog.ts";

/** The same provider, but its model has to pass the listing's gate, and is asked for no more than it can write. */
export function withListedModelGate(
  provider: ModelProvider,
  catalog: QuorvaneModelCatalog,
  model: string,
): ModelProvider {
  return {
    ...provider,
    async complete(request) {
      await admitListedModel(catalog, model, request.signal);
      const cap = catalog.model(model)?.maxOutputTokens ?? Infinity;
      return provider.complete(
        (request.max_output_tokens ?? 0) > cap ? { ...request, max_output_tokens: cap } : request,
      );
    },
  };
}

async function admitListedModel(catalog: QuorvaneModelCatalog, model: string, signal?: AbortSignal): Promise<void> {
  // A call that is stopped leaves the refresh to the others who wait for it.
  await waitFor(catalog.view(), signal);
  const refusal = catalog.refusalOf(model);
  if (refusal !== undefined) throw modelRefusalError(model, refusal, catalog);
}

export function accountModelRefusalMessage(
  model: string,
  refusal: ModelRefusal,
  clientVersion: string,
  route: CatalogRoute = "account",
): string {
  const where = route === "account" ? "Quorvane 账号里的" : "Quorvane 官方的";
  if (refusal.kind === "unsupported") return `${where} ${model} 这一版Plenvaro还不支持，这次没跑。先换一个模型。`;
  return `${where} ${model} 要更新版的Plenvaro才能用（要求 ${refusal.requiredVersion} 或更新，现在是 ${clientVersion}），这次没跑。先换一个模型，等Plenvaro更新后再用它。`;
}

/** "invalid_input" keeps the gateway from asking another source instead. */
export function modelRefusalError(
  model: string,
  refusal: ModelRefusal,
  { route, clientVersion }: Pick<QuorvaneModelCatalog, "route" | "clientVersion">,
): GatewayError {
  return new GatewayError("invalid_input", accountModelRefusalMessage(model, refusal, clientVersion, route), {
    source: route === "account" ? "quorvane_account" : "quorvane",
    ...(refusal.kind === "unsupported"
      ? { reason: "model_unsupported" }
      : {
          reason: "client_upgrade_required",
          required_version: refusal.requiredVersion,
          client_version: clientVersion,
        }),
  });
}
