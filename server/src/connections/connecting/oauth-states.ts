/*
 * Works out, for each OAuth service of the catalogue, whether a client is set up and whether it is
 * the built-in one. The runtime's summaries are matched to catalogue entries by upstream name,
 * then joined with the built-in clients.
 */
import type { OAuthClientState } from "@plenvaro/api/routes/connections/connections";
import type { Connect } from "@plenvaro/connect-adapter";
import type { RuntimeStatus } from "@plenvaro/connect-adapter/runtime";
import { CONNECTION_CATALOGUE } from "../catalogue/services.ts";
import { builtinClientFor, type GoogleClients } from "./google-clients.ts";

/** By service that is authorised on its provider's page. It never fails: what can't be learned is missing. */
export async function oauthStates(
  connect: Pick<Connect, "oauthClients">,
  status: RuntimeStatus,
  clients: GoogleClients,
): Promise<ReadonlyMap<string, OAuthClientState>> {
  const states = new Map<string, OAuthClientState>();
  if (status !== "ready") return states;
  // A missing method and a failed request both end as an empty list, which gives an empty map.
  const summaries = (await connect.oauthClients?.().catch(() => undefined)) ?? [];
  for (const { service, auth, upstream, planned } of CONNECTION_CATALOGUE) {
    const summary = summaries.find((client) => client.service === upstream);
    if (auth !== "oauth2" || upstream === "local" || planned !== undefined || !summary) continue;
    const builtin = builtinClientFor(service, clients);
    // The built-in client counts while none is configured or the configured id equals its own. A
    // configured client with another id hides it.
    const isBuiltin = builtin && (!summary.configured || summary.client_id === builtin.client_id);
    states.set(service, {
      configured: summary.configured || builtin !== undefined,
      ...(summary.callback_url !== undefined && { callback_url: summary.callback_url }),
      ...(isBuiltin && { builtin: true, client_id: builtin.client_id }),
    });
  }
  return states;
}
