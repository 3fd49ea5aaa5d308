/*
 * Measures what the adapter and the connector runtime add to a read of a shop. A test shop and a
 * runtime are started, the shop is registered with the runtime as a connection, and the adapter
 * gets a token for it. The floor then sends the same query document straight to the shop, while
 * the work goes through adapter and runtime.
 */
import { ADAPTER_STATE_FORM, RevevConnectorAdapter, SHOPIFY_READS } from "@plenvaro/connect-adapter";
import { startRuntime, startShopify } from "@plenvaro/connect-runtime/testing";
import { systemClock } from "@plenvaro/core";
import type { Measure } from "../measure.ts";
import { scoped } from "../scoped.ts";

const CALLS = 200;

export const measures: Measure[] = [
  {
    name: `${CALLS} reads of a shop through adapter and runtime, against asking the shop itself`,
    limit: 5,
    prepare: scoped(async (scope) => {
      const shopify = await startShopify(scope);
      const [shop] = shopify.shops;
      const [read] = SHOPIFY_READS;
      // An origin entry is split at its equals sign, and the part after it is the address.
      const address = shopify.origins[0]?.split("=")[1];
      if (!shop || !read || !address) throw new Error("there is no shop to read");
      const runtime = await startRuntime(scope, { origins: shopify.origins });
      const fields = { shopDomain: shop.domain, apiKey: shop.token };
      await runtime.admin("POST", "/api/connections", {
        service: "shopify",
        connectionName: "default",
        authType: "api_key",
        fields,
      });
      // The adapter's state lives in this variable, so no disk access enters the timing.
      let state = ADAPTER_STATE_FORM.initial;
      const adapter = new RevevConnectorAdapter({
        baseUrl: () => runtime.url,
        adminTokenEnv: "ADMIN",
        env: { ADMIN: runtime.adminToken },
        stateFile: { read: () => state, write: (value) => void (state = value) },
        clock: systemClock,
        eventSink: { emit: () => {} },
        workspaceId: "ws_bench",
      });
      // Minted once, before the race: only the reads are timed, and they share this token.
      const token = await adapter.mintToken("asg_bench", "role-read");
      return {
        rounds: 9,
        async floor() {
          for (let call = 0; call < CALLS; call++) {
            const answer = await fetch(`${address}/admin/api/2026-10/graphql.json`, {
              method: "POST",
              headers: { "content-type": "application/json", "x-shopify-access-token": shop.token },
              body: JSON.stringify({ query: read.document }),
            });
            // The body is read to its end, so the floor pays for the whole answer and not just its
            // headers.
            await answer.json();
          }
        },
        async work() {
          for (let call = 0; call < CALLS; call++) await adapter.execute(read.action_id, {}, { token });
        },
      };
    }),
  },
];
