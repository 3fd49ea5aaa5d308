/*
 * Works out where a matter stands from its recent timeline, its open cards and whether a run is
 * live. `standingOf` does so for one matter and keeps the timeline and cards for callers that need
 * them; `boardOf` does so for a position's open matters and strips both.
 */
import type { BoardRow } from "@plenvaro/api";
import { isOpenApproval, type ApprovalItem } from "@plenvaro/contracts";
import type { Matter, MatterEvent } from "@plenvaro/work";
import { runs } from "../../runs/feature.ts";
import { ownDuties, type HeldPosition } from "../held-positions.ts";
import type { PositionsContext } from "../positions-context.ts";
import { recentEntries } from "./brief.ts";
import { openMatterPhase, runStateOf } from "./matter-phase.ts";

const BOARD_SIZE = 50;

export interface MatterStanding extends BoardRow {
  timeline: MatterEvent[];
  cards: ApprovalItem[];
}

/** What the holder works on in a position, the latest first. Older matters are paged in the list of matters. */
export function openMattersOf({ work }: PositionsContext, position: HeldPosition): Matter[] {
  const filter = { status: ["open", "waiting"], archived: false, limit: BOARD_SIZE } as const;
  // The limit applies to each duty first and to the merged list again, so three duties may read
  // 150 matters to show 50. Sorting compares the timestamps as text, which relies on their having
  // one uniform format.
  return ownDuties(position)
    .flatMap(({ my_assignment_id }) => work.listMatters({ ...filter, position_id: my_assignment_id }))
    .sort((a, b) => b.context.last_activity.localeCompare(a.context.last_activity))
    .slice(0, BOARD_SIZE);
}

export async function boardOf(context: PositionsContext, position: HeldPosition): Promise<BoardRow[]> {
  const standings = await Promise.all(openMattersOf(context, position).map((matter) => standingOf(context, matter)));
  return standings.map(({ timeline: _timeline, cards: _cards, ...row }) => row);
}

export async function standingOf({ brand, work }: PositionsContext, matter: Matter): Promise<MatterStanding> {
  // Installing the run manager ends the runs that a stop of the server cut off.
  const running = (await (await brand.use(runs)).liveRun(matter.id)) !== undefined;
  const timeline = recentEntries(work, matter.id);
  // Several entries may name the same card; the set keeps it from counting twice in `open_cards`.
  // Ids that find no card drop out.
  const card_ids = new Set(timeline.flatMap(({ approval_item_id }) => approval_item_id ?? []));
  const cards = [...card_ids].flatMap((id) => brand.cards.get(id) ?? []).filter(isOpenApproval);
  // A live run puts the matter in "doing", however the recorded entries ended.
  const phase = openMatterPhase({ ...runStateOf(timeline), running }, cards.length);
  return { matter, ...phase, running, open_cards: cards.length, timeline, cards };
}
