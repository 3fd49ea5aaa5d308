/*
 * Builds one table of waiting changes for each trade, from a single list of lanes. `laneOf` works
 * out which kinds of change belong to a lane when the module loads, and `laneQuery` closes over
 * them to filter the open approvals on each run.
 */
import { isOpenApproval } from "@plenvaro/contracts";
import { changeKindsIn, layoutFor } from "../../cards/keys/card-kinds.ts";
import { textColumn } from "../payloads.ts";
import { changeKindOf } from "./approvals.ts";
import { MAX_ROWS, newestFirst, query, type QueryDef } from "./query.ts";

/** The kinds of change that one trade decides. */
interface Lane {
  /**
   * Ends up in the query's name: "ads" becomes `changes.pending_ads`. Renaming a lane renames its
   * query.
   */
  lane: string;
  /** The title of the first column. */
  label: string;
  kinds: readonly string[];
}

/**
 * Calls `laneOf` above its declaration, which works because function declarations are hoisted; as
 * a `const` arrow function it would throw on load.
 */
const LANES: readonly Lane[] = [
  laneOf("after_sales", "售后"),
  laneOf("store", "店铺改动", "shop"),
  laneOf("site", "建站改动"),
  laneOf("ads", "广告改动"),
  laneOf("kol", "红人合作"),
  laneOf("social", "社媒改动"),
  laneOf("pr", "对外发声"),
  laneOf("design", "设计"),
  laneOf("amazon", "Listing 改动"),
  laneOf("b2b", "客户跟进"),
];

/** A report travels as a change too, but changes nothing. */
function laneOf(lane: string, label: string, category = lane): Lane {
  // The category is the lane's own name unless given: "store" looks up the kinds of "shop".
  const kinds = changeKindsIn(category).filter((kind) => layoutFor("staged_change", kind) !== "report");
  return { lane, label, kinds };
}

export function laneQuery({ lane, label, kinds }: Lane): QueryDef {
  return query(`changes.pending_${lane}`, "approvals", "table", ({ approvals }) => {
    // The empty list drops a card in `flatMap`, be it no staged change or one of another lane.
    const rows = approvals.filter(isOpenApproval).flatMap((card) => {
      const { title, created_at, state } = card;
      const kind = changeKindOf(card);
      return kind !== undefined && kinds.includes(kind) ? { title, kind, created_at, state } : [];
    });
    return {
      columns: [
        textColumn("title", label),
        textColumn("kind", "种类"),
        textColumn("created_at", "提上来的时间"),
        textColumn("state", "状态"),
      ],
      rows: newestFirst(rows, ({ created_at }) => created_at).slice(0, MAX_ROWS),
    };
  });
}

export const LANE_QUERIES: readonly QueryDef[] = LANES.map(laneQuery);
