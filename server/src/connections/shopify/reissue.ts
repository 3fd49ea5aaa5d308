/*
 * Refreshes shops that the runtime has lost, through the broker, which still holds their
 * credentials. `start` picks the shops and returns at once; the work goes on one shop at a time,
 * and the connections are listed again at the end. `settled` gives the promise of work under way,
 * or undefined.
 */
import type { Connect } from "@plenvaro/connect-adapter";
import type { Brand } from "../../assembly/brand.ts";
import type { ShopifyBroker } from "./broker.ts";
import { ShopifyBrokerError } from "./shop-domain.ts";

interface ReissueOptions {
  brand: Brand;
  broker: ShopifyBroker;
  connect: Pick<Connect, "forgetConnection">;
  /** Lists the connections again. */
  relist: () => Promise<unknown>;
}

/** Makes shops anew whose connections are gone from the runtime, as after its data were lost: each once in this process. */
export function createReissue({ brand, broker, connect, relist }: ReissueOptions) {
  // Holds shops, not connection ids, because a refresh can give a shop another id.
  const tried = new Set<string>();
  let running: Promise<void> | undefined;

  const reissue = async (shop: string, from_connection_id: string): Promise<void> => {
    const log = (type: string, payload: Record<string, string>) =>
      brand.events.append({
        type,
        actor: { kind: "system", id: "connections" },
        correlation: { trace_id: `tr_shopify_${crypto.randomUUID()}` },
        payload: { shop, ...payload },
      });
    try {
      const { connection_id } = await broker.refresh(from_connection_id);
      // The id can also stay the same, and then it names the renewed connection, which must not be
      // forgotten.
      if (connection_id !== from_connection_id) connect.forgetConnection(from_connection_id);
      log("connect.shopify_reissued_after_upgrade", { from_connection_id, connection_id });
    } catch (error) {
      log("connect.shopify_reissue_failed", { reason: error instanceof ShopifyBrokerError ? error.code : "internal" });
    }
  };

  return {
    /** Goes on in the background. `lost` holds the ids that the runtime no longer has. */
    start(lost: ReadonlySet<string>): void {
      const gone = broker.list().filter(({ connection_id, shop }) => lost.has(connection_id) && !tried.has(shop));
      if (gone.length === 0) return;
      // Marked before the work begins, so a second `start` in the meantime skips them. A shop that
      // fails stays marked too.
      for (const { shop } of gone) tried.add(shop);
      const run = async (): Promise<void> => {
        for (const { shop, connection_id } of gone) {
          if (!brand.disposal.aborted) await reissue(shop, connection_id);
        }
        // Reached after failures as well, since `reissue` logs them instead of throwing.
        await relist();
      };
      running = run()
        .catch((error: unknown) => brand.server.report("making shops anew", error))
        .finally(() => (running = undefined));
    },
    settled: () => running,
  };
}
