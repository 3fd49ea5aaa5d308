import type { JsonFile } from "@plenvaro/core";
import { z } from "zod";
import type { Brand } from "../assembly/brand.ts";
import { CONNECTIONS_FILE } from "./files.ts";

const Row = z.object({
  id: z.string(),
  service: z.string(),
  service_label: z.string(),
  alias: z.string(),
  ownership: z.enum(["workspace", "personal"]),
  owner_person_id: z.string().optional(),
  status: z.string(),
  credential_store: z.enum(["revevconnector", "local"]),
  data_sources: z.array(z.string()),
  identity: z.object({ display_name: z.string().optional() }).optional(),
  brand_conflict: z.object({ kind: z.literal("reconnect"), hint: z.string() }).optional(),
  connected_at: z.string(),
});

const Shop = z.object({
  connection_id: z.string(),
  shop: z.string(),
  alias: z.string(),
  /** When its access token runs out. */
  expires_at: z.string(),
});

const State = z.object({
  /** The connections in the runtime as they were last seen, for while it can't be asked. */
  rows: z.array(Row),
  shops: z.array(Shop),
});

export type ShopRecord = z.infer<typeof Shop>;
export type ConnectionsState = z.infer<typeof State>;

/** It holds no credential. */
export function openConnectionsFile(brand: Brand): JsonFile<ConnectionsState> {
  return brand.openJsonFile(CONNECTIONS_FILE, {
    initial: { rows: [], shops: [] },
    parse: (json) => State.parse(json),
  });
}
