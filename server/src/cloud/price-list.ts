import { isPricingCatalog } from "@plenvaro/contracts/cloud";
import { DAY_MS } from "@plenvaro/contracts/durations";
import { writeJsonFile } from "@plenvaro/core";
import type { Brand } from "../assembly/brand.ts";
import { cloudModelsIn, RATE_CARD_FILE, readCache } from "../models/index.ts";
import type { CloudPort } from "./cloud-port.ts";

const PRICES_LAST_MS = DAY_MS;

/** Keeps the cloud's price list at hand for this computer's brands. Gives the models that are paid with credits. */
export async function refreshPriceList({ server, clock }: Brand, cloud: CloudPort): Promise<string[]> {
  const file = server.pathOf(RATE_CARD_FILE);
  const cached = readCache(file);
  const isFresh = cached && Date.parse(clock.now()) - Date.parse(cached.fetched_at) < PRICES_LAST_MS;
  if (!isFresh && cloud.linked()) {
    const { data: catalog } = await cloud.call("/v1/pricing");
    // An old list is better than none.
    if (isPricingCatalog(catalog)) writeJsonFile(file, { version: 1, fetched_at: clock.now(), catalog });
  }
  return cloudModelsIn(file);
}
