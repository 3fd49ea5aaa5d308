import type { MatterMove, MovedMatter } from "@plenvaro/api";
import { MANDATE_DECIDER, OPEN_APPROVAL_STATES, type ApprovalItem, type ApprovalState } from "@plenvaro/contracts";
import { assertNotHandingOff, type Matter } from "@plenvaro/work";
import { membersOf, textOf } from "../../cards/payload.ts";
import { runs } from "../../runs/feature.ts";
import { positionOf, samePositionSiblingDuties, type SiblingDuty } from "../position-of.ts";
import type { PositionsContext } from "../positions-context.ts";
import { lastRequestOf } from "./brief.ts";
import { requireDuty, ROUTE_CHOICE, routeChoiceKey } from "./duty-choice.ts";

const CHOSEN_STATES: ReadonlySet<ApprovalState> = new Set(["approved", "approved_edited", "applied"]);

/** Moves a matter to another of the person's duties. A run that is live under the former one is stopped. */
export async function reroute(
  context: PositionsContext,
  { matter_id, role_id: wanted, person_id, run = false }: MatterMove & { role_id: string },
): Promise<MovedMatter> {
  const { brand, chart, work, matters } = context;
  const before = matters.requireVisible({ workspace_id: brand.id, person_id }, matter_id);
  assertNotHandingOff(before);
  const { role_id, assignment_id } = requireDuty(dutiesFor(context, before, person_id), wanted);
  if (before.role_id === role_id && before.position_id === assignment_id) return { matter: before };

  const { position_template_id: _former, ...unfiled } = before;
  const { position_id: filedUnder } = positionOf(chart, role_id, assignment_id);
  const placement = { role_id, position_id: assignment_id, ...(filedUnder && { position_template_id: filedUnder }) };
  work.store.putMatter({ ...unfiled, ...placement, updated_at: work.now() });
  const text = `改按「${chart.requireRole(role_id).name.zh}」来做`;
  work.appendEvent(matter_id, { kind: "status", text, actor: { kind: "person", id: person_id } });

  await closeRouteChoice(context, matter_id);
  const registry = brand.peek(runs);
  const live = await registry?.liveRun(matter_id);
  if (live) await registry?.stopRun(live.run_id, "换了职责，这次运行停下了");
  const started = run
    ? await work.run(matter_id, { person_id, assignment_id, brief: lastRequestOf(work, before) })
    : {};
  return { matter: work.requireMatter(matter_id), ...started };
}

/** A card that no longer matches its matter or its person's duties ends without effect. */
export async function followRouteChoice(context: PositionsContext, card_id: string): Promise<void> {
  const card = context.brand.cards.get(card_id);
  if (card?.kind !== ROUTE_CHOICE || !CHOSEN_STATES.has(card.state)) return;
  const matter = context.work.getMatter(textOf(membersOf(card.payload).matter_id) ?? "");
  const role_id = chosenRoleOf(card);
  if (!matter || role_id === undefined || role_id === matter.role_id) return;
  const decider = card.decision?.by === MANDATE_DECIDER ? undefined : card.decision?.by;
  const person_id = decider ?? card.routing.explicit ?? matter.context.participants[0];
  if (person_id === undefined) return;
  if (!context.chart.activeAssignments(person_id).some((assignment) => assignment.role_id === role_id)) return;
  await reroute(context, { matter_id: matter.id, role_id, person_id, run: true });
}

function chosenRoleOf({ decision, payload }: ApprovalItem): string | undefined {
  const { candidates } = membersOf(payload);
  return (
    decision?.selected_option_id ??
    textOf(membersOf(decision?.edited_payload).selected_option_id) ??
    textOf(membersOf(Array.isArray(candidates) ? candidates[0] : undefined).role_id)
  );
}

/** Those of the matter's own position first, since a person may hold one role in two positions. */
function dutiesFor({ chart, brand }: PositionsContext, matter: Matter, person_id: string): SiblingDuty[] {
  const own = chart.activeAssignments(person_id);
  const all = own.map(({ id, role_id }) => ({ assignment_id: id, role_id }));
  const present = all.find(({ assignment_id }) => assignment_id === matter.position_id);
  if (!present) return all;
  const lookup = {
    positionOf: (role_id: string, assignment_id: string) => positionOf(chart, role_id, assignment_id).position_id,
    assignmentsOf: () => own,
  };
  return [...samePositionSiblingDuties(lookup, { ...present, person_id, workspace_id: brand.id }), ...all];
}

async function closeRouteChoice({ brand: { cards } }: PositionsContext, matter_id: string): Promise<void> {
  for (const { id } of cards.list({ dedupe_key: routeChoiceKey(matter_id), state: OPEN_APPROVAL_STATES })) {
    await cards.expireNow(id, "这件事已经选好职责了");
  }
}
