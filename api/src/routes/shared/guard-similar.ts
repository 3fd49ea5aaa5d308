import type { SimilarQuery } from "@plenvaro/catalog/standing";
import { z } from "zod";
import { ApiError } from "../../gateway/api-error.ts";
import { DUPLICATE_OPTIONS, requireReason } from "../org/guard-org-similar.ts";
import type { CatalogPort, DuplicateNote } from "./catalog.ts";

export const duplicateAck = z.object({ reason: z.string().trim().max(500) }).optional();

/**
 * Stops the creation of something that the brand seems to have, unless its creator says why theirs differs. Once the
 * thing is made, its answer goes to `recordCatalogNote`.
 */
export async function guardSimilar(
  { catalog }: { catalog?: CatalogPort | undefined },
  { ack, ...query }: SimilarQuery & { ack: z.infer<typeof duplicateAck> },
): Promise<{ note?: DuplicateNote }> {
  const hits = (await catalog?.findSimilar?.(query)) ?? [];
  const best = hits[0]?.entry;
  if (!best) return {};
  if (ack) {
    requireReason(ack);
    return { note: { similar_to: best.id, reason: ack.reason } };
  }
  const candidates = hits.map(({ entry: { id, title, owner }, similarity, reasons }) => {
    return { id, title, owner, similarity, reasons };
  });
  throw new ApiError("similar_exists", `已有「${best.title}」→ 直接用它`, {
    details: { kind: query.kind, candidates, options: DUPLICATE_OPTIONS },
  });
}
