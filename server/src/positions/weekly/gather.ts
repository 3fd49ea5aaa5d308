/*
 * Collects one week of a position's work and hands it to the report builder. `weeklyReportOf`
 * settles whose assignments count and which span is meant. `readWeek` then goes through the event
 * log once and loads the cards it mentions. Cards are read as they stand now, so their dates are
 * checked against the week again before they count. `runFacts` turns the run events into runs that
 * know whether they follow a failure.
 */
import { holdsOwnerRole } from "@plenvaro/api";
import type { ApprovalItem, EventEnvelope } from "@plenvaro/contracts";
import { membersOf } from "@plenvaro/contracts/cards";
import type { PositionWeeklyReport } from "@plenvaro/contracts/reports";
import { USAGE_EVENT, type UsagePayload } from "@plenvaro/model-gateway";
import { isWorkspaceBaseRole, type Assignment } from "@plenvaro/roles";
import { cards as cardsFeature } from "../../cards/feature.ts";
import type { Position } from "../../organizations/chart/position.ts";
import { requireHeld } from "../held-positions.ts";
import { ROUTE_CHOICE } from "../matters/duty-choice.ts";
import type { PositionsContext } from "../positions-context.ts";
import { cardFact, execFacts } from "./card-facts.ts";
import type { RunFact, UsageFact } from "./usage-purpose.ts";
import { weekSpanOf, type WeekSpan } from "./week.ts";
import { buildPositionWeeklyReport } from "./weekly-report.ts";

const RUN_EVENTS = ["run.started", "run.failed"];
const CARD_EVENTS = ["approval.created", "approval.decided", "approval.applied", "approval.apply_failed"];

/** An owner gets the week of everybody in the position. A holder gets their own, since it quotes from drafts. */
export async function weeklyReportOf(
  context: PositionsContext,
  person_id: string,
  id: string,
  week_of?: string,
): Promise<PositionWeeklyReport> {
  const { brand, chart } = context;
  const { server, id: workspace_id } = brand;
  const isOwner = holdsOwnerRole(server, { workspace_id, person_id });
  // An owner may name a position without holding it. If `id` isn't one that the chart finds, an
  // owner too must hold it, as when it is the id of their own assignment.
  const position =
    (isOwner ? chart.positionFor(id) : undefined) ??
    chart.requirePosition(requireHeld(chart, person_id, id).position_id);
  // Revoked assignments are included, or work done earlier in the week would vanish from the
  // report once a duty is taken away.
  const assignments = server.roles.assignments
    .listByWorkspace(workspace_id, { include_revoked: true })
    .filter((assignment) => (isOwner || assignment.person_id === person_id) && isIn(context, position, assignment));
  const { tz, base_currency: currency } = server.identity.requireWorkspace(workspace_id);
  const now = brand.clock.now();
  const span = weekSpanOf(now, tz, week_of);
  const { runEvents, usage, cards } = await readWeek(context, span, new Set(assignments.map((one) => one.id)));

  // Times are compared as text. That works as long as they are all ISO strings in UTC with the
  // same precision, as the bounds of the span are.
  const isInWeek = (at?: string) => at !== undefined && at >= span.since_at && at <= span.until_at;
  const { kinds } = server.shared(cardsFeature);
  const facts = cards.map((card) => cardFact(card, kinds));
  // `facts` has one entry for each card in the same order, which is why the index can be shared.
  const drafts = cards.filter((_card, index) => facts[index]?.is_draft);
  // What was never connected didn't fail: there was nothing to carry it out.
  const notWired = new Set(cards.filter(({ apply }) => apply?.not_wired).map((card) => card.id));
  return buildPositionWeeklyReport({
    position_id: position.id,
    position_name: position.name.zh,
    window: span.window,
    now,
    currency,
    runs: runFacts(context, runEvents, drafts),
    usage,
    proposed: facts.filter(({ created_at }) => isInWeek(created_at)),
    decided: facts.filter(({ decided_at }) => isInWeek(decided_at)),
    executions: execFacts(cards, notWired).filter(({ at }) => isInWeek(at)),
  });
}

function isIn({ chart }: PositionsContext, position: Position, assignment: Assignment): boolean {
  // A base role of the workspace isn't tied to one position. It counts only where the position
  // consists of nothing but such roles, or its work would show up in the reports of the other
  // positions too.
  if (isWorkspaceBaseRole(assignment.role_id)) return position.roles.every(({ role }) => isWorkspaceBaseRole(role));
  return chart.positionOfAssignment(assignment)?.id === position.id;
}

async function readWeek({ brand }: PositionsContext, { since_at, until_at }: WeekSpan, assignments: Set<string>) {
  const runEvents: EventEnvelope[] = [];
  const usage: UsageFact[] = [];
  // A card that was created, decided and applied within the week has three events but must be
  // counted once.
  const card_ids = new Set<string>();
  const types = [USAGE_EVENT, ...RUN_EVENTS, ...CARD_EVENTS];
  for await (const event of brand.server.eventLog.read({ workspace_id: brand.id, types, since_at, until_at })) {
    if (event.type === USAGE_EVENT) {
      const { assignment_id, purpose, run_id, cost_base } = event.payload as unknown as UsagePayload;
      if (assignments.has(assignment_id)) usage.push({ purpose, run_id, cost_base });
    } else if (RUN_EVENTS.includes(event.type)) {
      // For run events the actor's id is matched against assignment ids, while usage names its
      // assignment in the payload.
      if (assignments.has(event.actor.id)) runEvents.push(event);
    } else if (event.subject) {
      card_ids.add(event.subject.id);
    }
  }
  // Card events aren't filtered by assignment in the loop. Ownership is checked here, on the
  // card's proposer, and cards that ask for a choice of route are left out.
  const cards = [...card_ids]
    .flatMap((id) => brand.cards.get(id) ?? [])
    .filter(({ kind, proposer }) => kind !== ROUTE_CHOICE && assignments.has(proposer.assignment_id ?? ""));
  return { runEvents, usage, cards };
}

function runFacts({ work }: PositionsContext, events: EventEnvelope[], drafts: ApprovalItem[]): RunFact[] {
  const draftsByRun = Map.groupBy(drafts, ({ evidence }) => evidence.run_id);
  const runs = new Map<string, RunFact>();
  const latestOfMatter = new Map<string, RunFact>();
  // The order of events matters: a failure must come before the next start to count. After r1
  // starts and fails in a matter, r2 starting in the same matter gets `after_failure: true`.
  for (const { type, correlation, payload } of events) {
    const { run_id = "", work_item_id: matter_id = "" } = correlation;
    const known = runs.get(run_id);
    // `latestOfMatter` holds the same object, so the mark is seen there as well. A second start
    // under a known id also marks the earlier one as failed, and the new entry then takes its
    // place. A failure whose start isn't among the events adds no run.
    if (known) known.failed = true;
    if (type !== "run.started") continue;
    const ofMatter = work.getMatter(matter_id)?.kind === "conversation" ? "inbound" : "chat";
    const run: RunFact = {
      run_id,
      origin: membersOf(payload).origin === "schedule" ? "schedule" : ofMatter,
      after_failure: latestOfMatter.get(matter_id)?.failed,
      drafts: draftsByRun.get(run_id)?.length ?? 0,
    };
    runs.set(run_id, run);
    latestOfMatter.set(matter_id, run);
  }
  return [...runs.values()];
}
