/*
 * Finds the duty that should take a request, and builds the card that asks the person when the
 * text does not settle it. An explicit wish comes first, then a sole duty or one named in the
 * text, and only then routing by content. `route.picked` carries the verdict: callers must check
 * it, because a duty is returned even when nothing was picked.
 */
import { ApiError, type HeldDuty } from "@plenvaro/api";
import type { ApprovalInput } from "@plenvaro/contracts";
import { isDutyOf, resolveRoleId, type RouteCandidate, type RouteResult } from "@plenvaro/roles";
import {
  namedRole,
  routeProfileOf,
  routeWithinPosition,
  settleAlways,
  settleCloseCall,
  settleNoHit,
} from "@plenvaro/roles/routing";
import type { Matter } from "@plenvaro/work";
import type { OrgChart } from "../../organizations/chart/org-chart.ts";

export const ROUTE_CHOICE = "route_choice";

type Duty = Required<HeldDuty>;
type Wish = { role_id?: string; detach?: boolean };

/** Where the route has no pick, `duty` is the likeliest, under which the matter waits for the person's choice. */
export function chooseDuty(
  chart: OrgChart,
  duties: Duty[],
  text: string,
  wish: Wish,
): { duty: Duty; route: RouteResult } {
  // Throws if the wished role is not among the duties, rather than quietly falling back to
  // another.
  const route = routeOf(chart, duties, text, wish);
  const role_id = route.picked ?? route.candidates[0]?.role_id;
  const duty = duties.find((one) => one.role_id === role_id);
  // With no duties at all there is nothing to match, so the person is told to have one assigned.
  if (!duty) throw new ApiError("conflict", "你在这个岗位里还没有职责，先请负责人分一条给你");
  return { duty, route };
}

function routeOf(chart: OrgChart, duties: Duty[], text: string, { role_id, detach }: Wish): RouteResult {
  // The held duty's own `role_id` is used, which may differ from the wished one when the brand has
  // its own copy of the role.
  const given = role_id === undefined ? obviousRole(duties, text) : requireDuty(duties, role_id).role_id;
  if (given !== undefined) return { picked: given, candidates: [], ambiguous: false };
  const profiles = duties.map((duty) => routeProfileOf(chart.requireRole(duty.role_id)));
  const order = duties.map((duty) => duty.role_id);
  // Reads from the inside out: route by text, settle a close call with the help of the duties'
  // order, then handle the case without a hit.
  const route = settleNoHit(settleCloseCall(routeWithinPosition(text, profiles), order), profiles);
  // Only a detached request takes this further step, since nobody is there to answer a card.
  return detach ? settleAlways(route, profiles) : route;
}

function obviousRole(duties: Duty[], text: string): string | undefined {
  if (duties.length === 1) return duties[0]?.role_id;
  const names = duties.map(({ role_id, name }) => ({ role_id, names: [name.zh, name.en] }));
  return namedRole(text, names);
}

/** Whoever holds the brand's copy of a role gets what is addressed to the original. */
export function requireDuty<Held extends { role_id: string }>(duties: readonly Held[], role_id: string): Held {
  const role = resolveRoleId(role_id);
  // Exact matches are tried across all duties first, so someone who holds both the original and a
  // copy gets the one that was named.
  const duty = duties.find((one) => one.role_id === role) ?? duties.find((one) => isDutyOf(one.role_id, { role }));
  if (!duty) throw new ApiError("forbidden", `这条职责不在你名下：${role_id}`);
  return duty;
}

/**
 * A matter's `position_id` holds the person's assignment, as set when it is opened, which is why
 * it serves as `assignment_id` below. Option ids are role ids, so the chosen option names the duty
 * directly. With candidates A and B the summary reads 它像「A」，也像「B」.
 */
export function routeChoiceCard(
  { id: matter_id, title, position_id }: Matter,
  person: string,
  candidates: RouteCandidate[],
): Omit<ApprovalInput, "workspace_id"> {
  return {
    kind: ROUTE_CHOICE,
    dedupe_key: routeChoiceKey(matter_id),
    title: `这件事按哪条职责来做：${title}`,
    summary: `它像${candidates.map(({ role_name }) => `「${role_name}」`).join("，也像")}。选一条，AI 就开始做。`,
    payload: { matter_id, candidates: candidates.map((candidate) => ({ ...candidate })) },
    options: candidates.map(({ role_id, role_name }) => ({ id: role_id, label: role_name })),
    proposer: { kind: "system", id: "router", assignment_id: position_id },
    subject: { object: { type: "matter", id: matter_id }, matter_id },
    evidence: { source_events: [], provenance: { seen: [] } },
    routing: {
      recipients: [{ person, via: "explicit" }],
      rule: "explicit",
      explicit: person,
      escalation: { after_hours: 24, business_hours: true, chain: [], escalated_at: [] },
      separation_of_duties: false,
    },
    priority: "queue",
  };
}

/**
 * One key for each matter, such as `route_choice:m1`, so its card can be identified from the
 * matter's id alone.
 */
export function routeChoiceKey(matter_id: string): string {
  return `${ROUTE_CHOICE}:${matter_id}`;
}
