import type { MattersPort } from "@plenvaro/api";
import type { Actor } from "@plenvaro/contracts";
import type { Store } from "@plenvaro/core";
import { SqliteWorkStore, Work, type Matter, type WorkOptions } from "@plenvaro/work";
import type { Brand } from "../assembly/brand.ts";
import { actingUnder, viewerOf } from "./access.ts";
import { createMattersPort } from "./matters-port.ts";
import type { RunManagerSlot } from "./run-manager-port.ts";

export interface WorkModule {
  /** Asks for nobody's rights, but starts and steers a run only under a live assignment of the acting person. */
  work: Work;
  /** What a person may do with matters. */
  matters: MattersPort;
  /** The matter, or `not_found` when there is none that this person may see. */
  requireVisible(actor: Actor, matter_id: string): Matter;
}

export function createWorkModule(brand: Brand, file: Store, slot: RunManagerSlot): WorkModule {
  const work = new Work({
    store: new SqliteWorkStore(file),
    workspace_id: brand.id,
    clock: brand.clock,
    emit: (event) => brand.events.append(event),
    ...runOperations(brand, slot),
  });
  return {
    work,
    matters: createMattersPort(work, brand),
    requireVisible: (actor, matter_id) => work.requireVisibleMatter(matter_id, viewerOf(brand, actor)),
  };
}

function runOperations(brand: Brand, { runManagerOf }: RunManagerSlot): Pick<WorkOptions, "startRun" | "steerRun"> {
  if (!runManagerOf) return {};
  return {
    startRun: async (start) =>
      (await runManagerOf(brand)).startRun({ ...start, actor: actingUnder(brand, start.actor) }),
    steerRun: async (steer) =>
      (await runManagerOf(brand)).steerMatter({ ...steer, actor: actingUnder(brand, steer.actor) }),
  };
}
