/*
 * Gives the memory tests short calls to the memory endpoints, unwrapping answers into plain
 * entries or bodies.
 */
import type { LayerView } from "@plenvaro/api";
import type { MemoryEntry } from "@plenvaro/knowledge";
import { type Client, dataOf } from "@plenvaro/server/testing";

export const OWNER_LAYER = "tier=role&scope_id=common.owner";
export const MEMBER_LAYER = "tier=role&scope_id=common.member";

/**
 * The layer goes into the URL as it stands, so a caller can append further parameters such as
 * &status=all.
 */
export async function entriesOf(client: Client, layer: string): Promise<MemoryEntry[]> {
  return (await dataOf(client.get<LayerView>(`/v1/memory?${layer}`))).entries;
}

export async function bodiesOf(client: Client, layer: string): Promise<string[]> {
  return (await entriesOf(client, layer)).map(({ body }) => body);
}

export function write(client: Client, entry: object): Promise<MemoryEntry> {
  return dataOf(client.post<MemoryEntry>("/v1/memory", entry));
}
