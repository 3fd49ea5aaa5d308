import { isRecord } from "@quorvane-ai/kiv-util-values";
import type { FeatureFile, JsonShare } from "../../assembly/feature.ts";

const isOf = (row: unknown, workspace_id: string): boolean => isRecord(row) && row.workspace_id === workspace_id;
const rowsIn = (json: unknown): unknown[] => (Array.isArray(json) ? json : []);

const ROWS: JsonShare = {
  take(json, workspace_id) {
    const rows = rowsIn(json).filter((row) => isOf(row, workspace_id));
    return rows.length > 0 ? rows : undefined;
  },
  put: (json, share, workspace_id) => [...rowsIn(json).filter((row) => !isOf(row, workspace_id)), ...rowsIn(share)],
};

/** The brand's share of a shared JSON file. Nothing when it has none. */
export function extractSharedJson({ brandShare = ROWS }: FeatureFile, json: unknown, workspace_id: string): unknown {
  return brandShare.take(json, workspace_id);
}

/** The file with the brand's share of `imported` in it, and no more of that. Nothing when it would stay as it is. */
export function applySharedJson(file: FeatureFile, json: unknown, imported: unknown, workspace_id: string): unknown {
  const share = extractSharedJson(file, imported, workspace_id);
  return share === undefined ? undefined : (file.brandShare ?? ROWS).put(json, share, workspace_id);
}
