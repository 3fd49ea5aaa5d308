import { randomBytes } from "node:crypto";
import { MemoryWorkStore, Work, type MatterFilter } from "@plenvaro/work";
import type { Measure, Race } from "../measure.ts";

const PAGE = 50;
const READS = 20;
const OWNER = { person_id: "owner", position_ids: ["asg_owner"], held_position_ids: ["asg_owner", "asg_colleague"] };

/** The owner's hundred matters are the oldest, so that a list which walks from the newest has all others in its way. */
function brandWith(matters: number): Work {
  const store = new MemoryWorkStore({ atRestKey: randomBytes(32) });
  let nowMs = Date.UTC(2026, 0);
  const work = new Work({ store, workspace_id: "ws_1", clock: { now: () => new Date((nowMs += 1000)).toISOString() } });
  store.transaction(() => {
    for (let index = 0; index < matters; index += 1) {
      const person = index < 100 ? "owner" : "colleague";
      work.createMatter({
        kind: "project",
        title: `事 ${index}`,
        position_id: `asg_${person}`,
        participants: [person],
      });
    }
  });
  return work;
}

function firstPage(filter: Omit<MatterFilter, "workspace_id">): Race {
  const small = brandWith(200);
  const large = brandWith(20_000);
  const read = (work: Work): void => {
    for (let round = 0; round < READS; round += 1) {
      if (work.listMatters({ ...filter, limit: PAGE }).length !== PAGE) throw new Error("The page is not full.");
    }
  };
  return {
    floor: () => read(small),
    work: () => read(large),
    end() {
      small.store.close();
      large.store.close();
    },
  };
}

export const measures: Measure[] = [
  { name: "first 50 matters of a brand, with 20,000 against 200", limit: 2, prepare: () => firstPage({}) },
  {
    name: "first 50 matters that a person sees, with 20,000 against 200",
    limit: 2,
    prepare: () => firstPage({ visible_to: OWNER, archived: false }),
  },
];
