import type { DeskPosition, WorkstationPort } from "@plenvaro/api";
import type { Actor } from "@plenvaro/contracts";
import type { DataSourceId, QueryContext } from "@plenvaro/deck/blocks";
import type { Brand } from "../assembly/brand.ts";
import { queryContextOf, type ContextNeeds } from "./dashboard/query-context.ts";
import { assertQueryAllowed, mayReadSource } from "./dashboard/source-rights.ts";
import { createDeskPort } from "./desk-port.ts";
import { positionOf, positionsOf } from "./desk-positions.ts";
import { createLiveItems } from "./position-cards.ts";
import { rememberingRisks } from "./queue/card-risks.ts";
import type { WorkstationSlots } from "./slots.ts";

/** What `brand.use(workstation)` gives. */
export interface Workstation {
  /** What the routes call. */
  desk: WorkstationPort;
  /** One for each live assignment of the person in this brand. */
  positions(person: Pick<Actor, "person_id">): DeskPosition[];
  /** The position that a request names, which has to be the one that it acts for. */
  positionOf(actor: Actor, id: string): DeskPosition;
  /** It holds only the sources that this position may read. Whether the caller may see that position is not asked. */
  queryContext(position: DeskPosition, needs?: ContextNeeds): Promise<QueryContext>;
  mayRead(assignment_id: string, source: DataSourceId): boolean;
  /** Throws `forbidden`. */
  assertQueryAllowed(assignment_id: string, source: DataSourceId): void;
}

export function createWorkstation(brand: Brand, slots: WorkstationSlots, tilesFile: string): Workstation {
  return {
    desk: createDeskPort(
      { brand, slots, riskOf: rememberingRisks(brand), liveItemsOf: createLiveItems(brand) },
      tilesFile,
    ),
    positions: (person) => positionsOf(brand, person),
    positionOf: (actor, id) => positionOf(brand, actor, id),
    queryContext: (position, needs) => queryContextOf(brand, position, needs),
    mayRead: (assignment_id, source) => mayReadSource(brand.server, assignment_id, source),
    assertQueryAllowed: (assignment_id, source) => assertQueryAllowed(brand.server, assignment_id, source),
  };
}
