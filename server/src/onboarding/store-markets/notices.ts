import type { Clock, JsonFile, JsonFileForm } from "@plenvaro/core";
import { actionsOf, labelsFor, layoutFor } from "@plenvaro/deck/cards";
import { OWNER_ROLE_ID } from "@plenvaro/roles";
import { isRecord } from "@quorvane-ai/kiv-util-values";
import type { MarketsSource } from "../profile/records.ts";
import { WHERE_IN_STORE } from "./reconcile.ts";

const NOTICE_LIFETIME_MS = 7 * 24 * 60 * 60 * 1000;
const MARKETS_SETTINGS_PATH = "/settings/company";

/** Tells the owner that the markets were corrected from the shop. */
export interface StoreMarketsNotice {
  id: string;
  note: string;
  markets: string[];
  /** That of the markets' source. */
  at: string;
  owner: string;
  /** The owner's assignment, or empty. */
  position_id: string;
}

export type MarketsAlert = ReturnType<typeof alertOf>;

/** Only the latest is kept. */
export interface StoreMarketsNotices {
  /** Throws when it can't be written, and the earlier notice then stays. */
  push(notice: StoreMarketsNotice): void;
  current(): StoreMarketsNotice | undefined;
  /** At most one: for the owner, for some days, and while the markets' `source` is still the one that it tells of. */
  alerts(person_id: string, source: MarketsSource | undefined): MarketsAlert[];
}

export const NOTICE_FORM: JsonFileForm<StoreMarketsNotice | undefined> = {
  initial: undefined,
  parse(json) {
    const texts = ["id", "note", "at", "owner", "position_id"];
    if (!isRecord(json) || !Array.isArray(json.markets) || texts.some((key) => typeof json[key] !== "string")) {
      throw new Error("it holds no notice");
    }
    return json as unknown as StoreMarketsNotice;
  },
};

export function createStoreMarketsNotices(
  file: JsonFile<StoreMarketsNotice | undefined>,
  clock: Clock,
): StoreMarketsNotices {
  return {
    push: (notice) => file.write(notice),
    current: () => file.read(),
    alerts(person_id, source) {
      const notice = file.read();
      if (notice?.owner !== person_id || source?.from !== "store" || source.at !== notice.at) return [];
      return Date.parse(clock.now()) - Date.parse(notice.at) < NOTICE_LIFETIME_MS ? [alertOf(notice)] : [];
    },
  };
}

/** Made anew each time and never stored. */
function alertOf({ id, note, markets, at, position_id }: StoreMarketsNotice) {
  const opening = new RegExp(`^按(?:${Object.values(WHERE_IN_STORE).join("|")})(?:校正：)?`);
  const summary = `${note}。不对的话去设置页「公司档案」改。`;
  const kind = "system_alert";
  const available_actions = actionsOf({ kind, state: "pending" });
  return {
    id,
    kind,
    layout: layoutFor(kind),
    available_actions,
    action_labels: labelsFor(kind, available_actions),
    status: "pending",
    priority_band: "P3",
    priority: "queue",
    risk_class: "low",
    title: `目标市场按店铺后台改了：${note.replace(opening, "")}`,
    summary,
    content_variants: { zh_summary: summary },
    position_id,
    role_id: OWNER_ROLE_ID,
    channel: "system",
    source: "system",
    highlights: [],
    evidence_chips: [],
    entity_chips: [],
    detail: {
      payload: { kind: "markets_store_sync", open_path: MARKETS_SETTINGS_PATH, markets },
      precheck: {},
      citations: [],
      links: { children: [] },
      created_at: at,
      updated_at: at,
      proposer: { kind: "system", id: "markets_store" },
      enrichment: { dropped_refs: 0 },
    },
    dedupe_key: `markets_store|${at}`,
    snooze_count: 0,
    merge_count: 1,
    version: 1,
  } as const;
}
