import { createSqliteChannelStores, Outbox } from "@plenvaro/channels/delivery";
import { CHANNELS_FILE } from "@plenvaro/channels/migrations";
import type { Brand } from "../../assembly/brand.ts";

/** The server that the brand came from may have sent what its outbox still means to retry. Only a person sends it now. */
export function endImportedRetries(brand: Brand): void {
  const { outbox: store } = createSqliteChannelStores(brand.openStore(CHANNELS_FILE));
  const outbox = new Outbox({ workspace_id: brand.id, store });
  for (const row of store.dueForDrain(Number.MAX_SAFE_INTEGER)) outbox.giveUpRetry(row, "imported", brand.clock.now());
}
