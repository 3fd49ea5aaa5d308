/*
 * Keeps, for each position and scope, whether the agent may act alone, and works out from past
 * cards whether that has been earned. Reading the state can change it: isOn first looks for failed
 * cards and turns the scope off if one failed while it was on. viewOf builds on that and adds the
 * verdict, and set uses the view both to check a request and to answer it. The stored record is
 * the one state that all of them share, and off_at in it marks where the history starts over.
 */
import { ApiError } from "@plenvaro/api";
import type { AutopilotScopeView } from "@plenvaro/api/routes/autonomy";
import type { ApprovalItem, EventActor } from "@plenvaro/contracts";
import { autopilotOutcomeOf, evaluateAutopilot, type Assignment } from "@plenvaro/roles";
import { isRecord } from "@quorvane-ai/kiv-util-values";
import type { Brand } from "../../assembly/brand.ts";
import { wasApprovedUnseen } from "../../cards/index.ts";
import { notifications } from "../../notifications/feature.ts";
import { AUTONOMY_ACTOR } from "../question-card.ts";
import { AUTOPILOT_FILE } from "../slots.ts";
import { AUTOPILOT_FORM, autopilotRecordsIn } from "./records.ts";
import { isInScope, offersScope, type AutopilotScope } from "./scopes.ts";

export type Autopilot = ReturnType<typeof createAutopilot>;

const APPROVALS_IN_A_ROW = 5;
/** Of the position's latest changes, of whatever kind. */
const CARDS_READ = 200;

/** Which classes of changes the positions of a brand have handed to their agents. */
export function createAutopilot(brand: Brand, allScopes: readonly AutopilotScope[]) {
  const { cards, clock, server } = brand;
  const records = autopilotRecordsIn(brand.openJsonFile(AUTOPILOT_FILE, AUTOPILOT_FORM));

  /** Nothing for one that is revoked, or another brand's. */
  function positionOf(assignment_id: string | undefined): Assignment | undefined {
    const assignment = assignment_id === undefined ? undefined : server.roles.assignments.get(assignment_id);
    return assignment?.workspace_id === brand.id && !assignment.revoked_at ? assignment : undefined;
  }

  function scopesOf({ role_id }: Assignment): AutopilotScope[] {
    // An assignment whose role is not found offers no scopes, so set refuses every scope_id for
    // it.
    const role = server.roles.roles.get(role_id);
    return role ? allScopes.filter((scope) => offersScope(role, scope)) : [];
  }

  function isCardOf(position: Assignment, scope: AutopilotScope, { payload }: ApprovalItem): boolean {
    // The card itself doesn't say what it changes, so the change is fetched by its id. A payload
    // without a string id, or an id with no change behind it, means that the card belongs to no
    // scope.
    const change = isRecord(payload) && typeof payload.change_id === "string" && cards.getChange(payload.change_id);
    return change ? change.assignment_id === position.id && isInScope(scope, change) : false;
  }

  function verdictOn(position: Assignment, scope: AutopilotScope) {
    const { id: position_id, person_id } = position;
    // The limit applies before the scope is checked. If 190 of the 200 latest cards are of other
    // classes, only 10 are left to prove this one.
    const ids = cards.idsOf({ person_id, position_id, kind: "staged_change", order: "ended", limit: CARDS_READ });
    const history = cards.getMany(ids).flatMap((card) => {
      const entry = autopilotOutcomeOf(card);
      // Until it is applied, an approval can still be taken back or fail. One that nobody read proves nothing.
      const isUnproven = entry?.outcome === "approved" && (card.state !== "applied" || wasApprovedUnseen(card));
      // An unproven approval is left out entirely: it neither adds to the streak nor is handed
      // over as a break in it.
      return entry && !isUnproven && isCardOf(position, scope, card) ? [entry] : [];
    });
    // After a turning off, off_at goes along as the start of the count, so that older approvals
    // don't earn the scope again at once. It is undefined for a scope that was never turned off.
    const { off_at } = records.get(position.id, scope.id);
    return evaluateAutopilot(history, { needed: APPROVALS_IN_A_ROW, since: off_at });
  }

  function announce(state: "on" | "off", position: Assignment, scope: AutopilotScope, actor: EventActor): void {
    const payload = { scope_id: scope.id, assignment_id: position.id, by: actor.id };
    brand.events.append({ type: `autopilot.turned_${state}`, actor, payload });
  }

  /** The record begins anew, and a question that is still open no longer counts. */
  function turnOff(position: Assignment, scope: AutopilotScope): void {
    // The whole record is replaced, so leaving out on and question_card_id is what clears them.
    // Spreading the old record here would keep the scope on.
    records.put({ assignment_id: position.id, scope_id: scope.id, off_at: clock.now() });
  }

  /** Turns the scope off if it was on when one of its changes failed. */
  function tripBy(position: Assignment, scope: AutopilotScope, failure: { card_id: string; at: string }): void {
    const { on } = records.get(position.id, scope.id);
    // Times are compared as strings, which needs one sortable format throughout. With on.since at
    // 10:00, a card that failed at 09:00 changes nothing, and one that failed at 10:00 or later
    // turns the scope off.
    if (!on || failure.at < on.since) return;
    turnOff(position, scope);
    announce("off", position, scope, AUTONOMY_ACTOR);
    server.shared(notifications).notify({
      workspace_id: brand.id,
      person_id: position.person_id,
      category: "alert",
      text: `「${scope.title}」有一张卡没施行成功，全自动已经关了，这一类重新先问你。`,
      key: `autopilot_tripped:${failure.card_id}`,
    });
  }

  /** It looks for failures itself, since their events may not have been heard yet. */
  function isOn(position: Assignment, scope: AutopilotScope): boolean {
    const isStoredOn = (): boolean => records.get(position.id, scope.id).on !== undefined;
    if (!isStoredOn()) return false;
    for (const card of cards.list({ kind: "staged_change", role_id: position.role_id, state: ["apply_failed"] })) {
      // The first failure that counts clears on, so tripBy returns early for the rest and the
      // holder gets one alert, not one for each card.
      if (isCardOf(position, scope, card)) tripBy(position, scope, { card_id: card.id, at: card.updated_at });
    }
    // Read again, because the loop may just have turned the scope off.
    return isStoredOn();
  }

  function viewOf(position: Assignment, scope: AutopilotScope): AutopilotScopeView {
    const { id, title, grants, kinds_label, keeps } = scope;
    // This must come before the verdict and the record are read: it may write a new off_at, and
    // both depend on that.
    const on = isOn(position, scope);
    const { eligible, streak, needed, why } = verdictOn(position, scope);
    const record = records.get(position.id, id);
    return {
      id,
      title,
      grants,
      kinds_label,
      keeps,
      on,
      ...record.on,
      off_at: record.off_at,
      eligible,
      streak,
      needed,
      why,
    };
  }

  function set(position: Assignment, { scope_id, on, by }: { scope_id: string; on: boolean; by: string }) {
    const scope = scopesOf(position).find(({ id }) => id === scope_id);
    if (!scope) throw new ApiError("conflict", `这条职责没有「${scope_id}」这一类全自动`);
    const before = viewOf(position, scope);
    if (on && !before.on) {
      if (!before.eligible) throw new ApiError("conflict", `还不够条件：${before.why}`);
      // The spread keeps off_at and the question's id. Without off_at the streak would be counted
      // from before the last turning off.
      records.put({ ...records.get(position.id, scope_id), on: { since: clock.now(), by } });
    }
    if (!on && before.on) turnOff(position, scope);
    announce(on ? "on" : "off", position, scope, { kind: "person", id: by });
    // A fresh view, since the one taken before the write still shows the old state.
    return viewOf(position, scope);
  }

  return { records, positionOf, scopesOf, isCardOf, isOn, viewOf, set, tripBy };
}
