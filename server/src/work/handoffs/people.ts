/*
 * Answers who in a brand can take over work and how loaded they are, what model calls each person
 * used this month, and what one person's work export holds. Nothing is kept between calls: each
 * function works from what it is handed and reads the chart, the work or the event log anew. Rows
 * for people share one helper for the name, so a person is labelled the same way in the colleague
 * list and in the usage table.
 */
import type { ColleagueRow, UsageRow, WorkExport } from "@plenvaro/api";
import type { Actor } from "@plenvaro/contracts";
import { USAGE_EVENT, type UsagePayload } from "@plenvaro/model-gateway";
import { WorkError } from "@plenvaro/work";
import type { OrgChart } from "../../organizations/chart/org-chart.ts";
import { organizationOfBrand } from "../../organizations/index.ts";
import type { DeskContext } from "../desk-context.ts";

const EXPORTED_ENTRIES = 1000;

/**
 * Membership in the chart is the only test, so the acting person passes it too.
 */
export function requireColleague(chart: OrgChart, person_id: string): void {
  if (!chart.memberIds().includes(person_id)) throw new WorkError("invalid_input", "只能交给这个品牌里的同事");
}

export function colleagues(desk: DeskContext, actor: Actor): ColleagueRow[] {
  const { brand, work, chart } = desk;
  const initiator = organizationOfBrand(brand.server.identity, brand.id)?.owner_id;
  // Grouped once for the whole list. An owner with nothing in progress has no entry here, which is
  // why the count below falls back to 0.
  const inHand = Map.groupBy(work.inProgress(), ({ owner }) => owner);
  return chart
    .memberIds()
    .filter((person_id) => person_id !== actor.person_id)
    .map((person_id): ColleagueRow => {
      const in_progress = inHand.get(person_id)?.length ?? 0;
      const load = in_progress === 0 ? "空着" : `手上 ${in_progress} 件`;
      // Spreading `false` adds no key, so `initiator` is either true or absent.
      return { ...named(desk, person_id), in_progress, load, ...(person_id === initiator && { initiator: true }) };
    })
    .sort((a, b) => a.in_progress - b.in_progress || a.name.localeCompare(b.name));
}

/** Also of those who have left since: what they used was paid for. */
export async function peopleUsage(desk: DeskContext): Promise<UsageRow[]> {
  const { id: workspace_id, clock, server } = desk.brand;
  const unused = (person_id: string): UsageRow => ({ ...named(desk, person_id), calls: 0, tokens: 0 });
  // Starting from zero rows keeps members without any usage in the result.
  const rows = new Map(desk.chart.memberIds().map((person_id) => [person_id, unused(person_id)]));
  // The first seven characters of the clock's time are year and month: "2031-04-17T08:00:00.000Z"
  // gives "2031-04-01T00:00:00.000Z". The month therefore begins at midnight UTC, not local time.
  const since_at = `${clock.now().slice(0, "YYYY-MM".length)}-01T00:00:00.000Z`;
  for await (const { payload } of server.eventLog.read({ workspace_id, types: [USAGE_EVENT], since_at })) {
    const usage = payload as unknown as UsagePayload;
    // The holder of the assignment comes before the person named in the event, who counts only
    // when the assignment can't be found. Usage with neither is skipped.
    const person_id = server.roles.assignments.get(usage.assignment_id)?.person_id ?? usage.person_id;
    if (person_id === undefined) continue;
    const row = rows.getOrInsertComputed(person_id, unused);
    row.calls += 1;
    row.tokens += usage.input_tokens + usage.output_tokens;
  }
  return [...rows.values()].sort((a, b) => b.tokens - a.tokens || a.name.localeCompare(b.name));
}

export function exportOf({ work }: DeskContext, person_id: string): WorkExport {
  const { store, workspace_id } = work;
  const matters = [false, true].flatMap((quick) => work.listMatters({ participant: person_id, quick }));
  const timelineOf = (id: string) =>
    store.listMatterEvents(id, { limit: EXPORTED_ENTRIES }).map(({ at, kind, text }) => ({ at, kind, text }));
  const handedOver = store
    .listHandedTodos({ workspace_id, from: person_id })
    .filter(({ owner }) => owner !== person_id);
  return {
    exported_at: work.now(),
    matters: matters.map((matter) => ({ matter, timeline: timelineOf(matter.id) })),
    todos: [...store.listTodos({ workspace_id, owner: person_id }), ...handedOver],
  };
}

function named({ brand }: DeskContext, person_id: string): { person_id: string; name: string } {
  // `||` and not `??`, so a blank name also gets the general word.
  return { person_id, name: brand.server.identity.getPerson(person_id)?.name || "同事" };
}
