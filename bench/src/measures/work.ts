/*
 * Holds four races over matters. Two read a first page straight from a `Work` in memory, and two
 * go through the routes of started test servers. Three of them keep the answer alike while the
 * number of matters grows from 200 to 20,000; the fourth sets a search without a hit against
 * reading the same matters and events directly. The server races end through `scoped`, while
 * `firstPage` closes its own stores.
 */
import { randomBytes } from "node:crypto";
import { work as workFeature } from "@plenvaro/server";
import { dataOf, startTestServer, type Scope } from "@plenvaro/server/testing";
import { MemoryWorkStore, Work, type MatterFilter } from "@plenvaro/work";
import type { Measure, Race } from "../measure.ts";
import { scoped } from "../scoped.ts";

const PAGE = 50;
const READS = 20;
const OWNER = { person_id: "owner", position_ids: ["asg_owner"], held_position_ids: ["asg_owner", "asg_colleague"] };

/** The owner's hundred matters are the oldest, so that a list which walks from the newest has all others in its way. */
function brandWith(matters: number): Work {
  const store = new MemoryWorkStore({ atRestKey: randomBytes(32) });
  // Each reading of the clock moves it on by one second, so later matters get later times, and the
  // order doesn't hang on how fast the loop runs.
  let nowMs = Date.UTC(2026, 0);
  const work = new Work({ store, workspace_id: "ws_1", clock: { now: () => new Date((nowMs += 1000)).toISOString() } });
  store.transaction(() => {
    for (let index = 0; index < matters; index += 1) {
      // Of 200 matters the owner has 100 and the colleague 100; of 20,000 the colleague has the
      // newest 19,900.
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
      // Both brands must fill the page of 50, which the owner's 100 matters allow for the filtered
      // list too. A short page would mean that the sides did different work.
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

/** A started server whose owner has this many archived matters, each with a short timeline and a finished todo. */
async function serverWith(scope: Scope, matters: number) {
  const server = await startTestServer(scope);
  const { owner } = server;
  const { person_id, assignment_id: position_id } = owner;
  const { work } = await server.inside.brands.forWorkspace(owner.workspace_id).use(workFeature);
  // One transaction spans the whole filling, so the writes for thousands of matters aren't
  // committed one by one.
  work.store.transaction(() => {
    for (let index = 0; index < matters; index += 1) {
      const { id } = work.createMatter({
        kind: "project",
        title: `事 ${index}`,
        position_id,
        participants: [person_id],
      });
      for (const kind of ["human_message", "agent_message"]) {
        work.appendEvent(id, {
          kind,
          text: "核对这一批订单的物流单号。".repeat(8),
          actor: { kind: "system", id: "bench" },
        });
      }
      const todo = work.createTodo({ title: `待办 ${index}`, owner: person_id, matter_id: id, due: "2025-01-01" });
      work.store.putTodo({ ...todo, status: index < 10 ? "open" : "done" });
      work.store.putMatter({ ...work.requireMatter(id), archived_at: work.now() });
    }
  });
  return { owner, work };
}

async function homeView(scope: Scope): Promise<Race> {
  // The second server is started only after the first has been filled.
  const [small, large] = [await serverWith(scope, 200), await serverWith(scope, 20_000)];
  const read = async ({ owner }: typeof small): Promise<void> => {
    for (let round = 0; round < READS; round += 1) await dataOf(owner.get("/v1/work/home"));
  };
  return { floor: () => read(small), work: () => read(large) };
}

async function fruitlessSearch(scope: Scope): Promise<Race> {
  const { owner, work } = await serverWith(scope, 5000);
  return {
    // Reads the events of each matter in process, without a route or a search.
    floor: () => work.listMatters().map(({ id }) => work.store.listMatterEvents(id)),
    async work() {
      const { items } = await dataOf(owner.get<{ items: unknown[] }>("/v1/work/archive?q=nowhere"));
      if (items.length > 0) throw new Error("The search has a hit.");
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
  { name: "the home view, with 20,000 matters against 200", limit: 2, prepare: scoped(homeView) },
  {
    name: "archive search without a hit over 5,000 matters, against opening the same rows",
    limit: 3,
    prepare: scoped(fruitlessSearch),
  },
];
