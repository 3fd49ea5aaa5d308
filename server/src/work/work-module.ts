import type { MatterChangesPort, MattersPort, PlanningPort, TodosPort, WorkPreferencesPort } from "@plenvaro/api";
import type { Actor } from "@plenvaro/contracts";
import type { Store } from "@plenvaro/core";
import {
  SqliteWorkStore,
  Work,
  type Matter,
  type Review,
  type ReviewKind,
  type Viewer,
  type WorkOptions,
} from "@plenvaro/work";
import type { Brand } from "../assembly/brand.ts";
import { offsetOf } from "../assembly/brand-zone.ts";
import { organizations } from "../organizations/feature.ts";
import { actingUnder, viewerOf } from "./access.ts";
import { createHandoff, type Handoffs } from "./handoffs/handoffs.ts";
import { createMatterChanges } from "./matter-changes.ts";
import { createMattersPort } from "./matters-port.ts";
import { createPlanningPort } from "./planning/planning-port.ts";
import { createReview } from "./planning/reviews.ts";
import { createInboxShowStore, createWorkHoursStore, createWorkSettings } from "./preferences.ts";
import type { RunManagerSlot } from "./run-manager-port.ts";
import type { WorkSlots } from "./slots.ts";
import { createTodosPort } from "./todos/todos-port.ts";

export interface WorkModule extends WorkPreferencesPort {
  /** Asks for nobody's rights, but starts and steers a run only under a live assignment of the acting person. */
  work: Work;
  /** What a person may do with matters. */
  matters: MattersPort;
  matterChanges: MatterChangesPort;
  todos: TodosPort;
  planning: PlanningPort;
  handoffs: Handoffs;
  /** Stores the review of the period in which `at` lies. */
  reviewAsOf: (actor: Actor, kind: ReviewKind, at: string) => Promise<Review>;
  /** The matter, or `not_found` when there is none that this person may see. */
  requireVisible(actor: Actor, matter_id: string): Matter;
  /** For `isVisibleTo` and the filter `visible_to`. */
  viewerOf(person: Pick<Actor, "person_id">): Viewer;
  /** The actor with their role, or `forbidden` unless their assignment is live and their own. */
  actingUnder(actor: Actor): Required<Actor>;
}

export function createWorkModule(brand: Brand, file: Store, slots: WorkSlots): WorkModule {
  const chart = brand.server.shared(organizations).chartOf(brand.id);
  const work = new Work({
    store: new SqliteWorkStore(file),
    workspace_id: brand.id,
    clock: brand.clock,
    emit: (event) => brand.events.append(event),
    tz_offset_minutes: (at) => offsetOf(brand, at),
    soleOwner() {
      const [first, second] = chart.memberIds();
      return second === undefined ? first : undefined;
    },
    ...runOperations(brand, slots),
  });
  const desk = { brand, work, chart, slots };
  const settings = createWorkSettings(brand);
  const handoffs = createHandoff(desk, () => settings.get().handoff_days);
  return {
    work,
    matters: createMattersPort(work, brand, slots),
    matterChanges: createMatterChanges(desk),
    todos: createTodosPort(desk, handoffs),
    planning: createPlanningPort(desk, createWorkHoursStore(brand), handoffs),
    handoffs,
    reviewAsOf: (actor, kind, at) => createReview(desk, actor, kind, at),
    settings,
    inboxShow: createInboxShowStore(brand),
    requireVisible: (actor, matter_id) => work.requireVisibleMatter(matter_id, viewerOf(brand, actor)),
    viewerOf: (person) => viewerOf(brand, person),
    actingUnder: (actor) => actingUnder(brand, actor),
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
