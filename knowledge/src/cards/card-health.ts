import { DAY_MS } from "@plenvaro/contracts/durations";
import type { StoreContext } from "../store-context.ts";

/** Counts of a brand's active cards. */
export interface KnowledgeHealth {
  total: number;
  /** No run has been shown them in their first months. */
  silent: number;
  /** Past their validity, or people keep editing the drafts that cite them. */
  stale: number;
  conflicts: number;
}

const SILENT_AFTER_DAYS = 90;
const STALE_EDIT_RATIO = 0.5;

export function healthOf({ db, clock, workspace_id }: StoreContext): KnowledgeHealth {
  const now = clock.now();
  const longAgo = new Date(Date.parse(now) - SILENT_AFTER_DAYS * DAY_MS).toISOString();
  const query = `
    SELECT count(*) AS total,
      count(*) FILTER (WHERE usage_recalled = 0 AND created_at <= ?) AS silent,
      count(*) FILTER (WHERE valid_until < ? OR (usage_cited > 0 AND usage_drafts_edited >= usage_cited * ?)) AS stale,
      count(*) FILTER (WHERE conflicts_json <> '[]') AS conflicts
    FROM fact_cards WHERE workspace_id = ? AND status = 'active'`;
  return { ...(db.prepare(query).get(longAgo, now, STALE_EDIT_RATIO, workspace_id) as unknown as KnowledgeHealth) };
}
