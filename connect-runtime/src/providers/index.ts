/*
 * Keeps the list of providers, finds them and their actions by name, and turns them into the plain
 * views of the protocol. The map by service is built once from the list, so a new provider is
 * added to the list alone. An action's id is its service and its name joined by a dot.
 */
import type { Action, Provider as ProviderView } from "../protocol.ts";
import { RuntimeError } from "../runtime-error.ts";
import { z } from "zod";
import { feishu } from "./feishu.ts";
import { googleAnalytics, googleSearchConsole } from "./google/google.ts";
import { gmail } from "./google/gmail.ts";
import { meta } from "./meta.ts";
import type { Provider, ProviderAction } from "./provider.ts";
import { shopify } from "./shopify.ts";

const PROVIDERS: readonly Provider[] = [gmail, shopify, googleAnalytics, googleSearchConsole, meta, feishu];
const BY_SERVICE = new Map(PROVIDERS.map((provider) => [provider.service, provider]));

/**
 * An empty list means no filter and gives every provider. Unknown names are passed over, and the
 * order is that of `PROVIDERS`, not of the request.
 */
export function providersOf(services: readonly string[]): ProviderView[] {
  return PROVIDERS.filter(({ service }) => services.length === 0 || services.includes(service)).map(providerView);
}

export function providerOf(service: string): Provider {
  const provider = BY_SERVICE.get(service);
  if (!provider) throw new RuntimeError("not_found", `没有这个服务：${service}`);
  return provider;
}

export function providerView({ service, displayName, auth }: Provider): ProviderView {
  return {
    service,
    displayName,
    authTypes: [auth.type],
    fields: auth.type === "oauth2" ? [] : [...auth.fields],
  };
}

export function findAction(id: string): { provider: Provider; action: ProviderAction } {
  // For `gmail.send_message`, `gmail` finds the provider; then the whole id is compared, so
  // `gmail` or `gmail.send_message.x` finds no action.
  const provider = BY_SERVICE.get(id.split(".", 1)[0] ?? "");
  const action = provider?.actions.find(({ name }) => `${provider.service}.${name}` === id);
  if (!provider || !action) throw new RuntimeError("not_found", `没有这个操作：${id}`);
  return { provider, action };
}

/**
 * Unlike `providerOf`, it doesn't fail for an unknown service but gives an empty list.
 */
export function actionsOf(service: string): Action[] {
  const provider = BY_SERVICE.get(service);
  return provider ? provider.actions.map((action) => actionView(provider, action)) : [];
}

/**
 * The schema describes what a caller writes, before defaults are filled in, so a field with a
 * default isn't listed as required.
 */
export function actionView({ service, auth }: Provider, action: ProviderAction): Action {
  return {
    id: `${service}.${action.name}`,
    service,
    description: action.description,
    inputSchema: z.toJSONSchema(action.input, { io: "input" }),
    requiredScopes: [...(action.requiredScopes ?? [])],
    execution: {
      locallyExecutable: true,
      catalogOnly: false,
      needsCredential: true,
      requiredAuthTypes: [auth.type],
    },
  };
}
