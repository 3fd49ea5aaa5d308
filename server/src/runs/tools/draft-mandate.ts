import { APPROVED_APPROVAL_STATES, type Actor, type Mandate, type MandateCheck } from "@plenvaro/contracts";
import { DAY_MS } from "@plenvaro/contracts/durations";
import { resolveTimeZone } from "@plenvaro/contracts/text";
import type { Brand } from "../../assembly/brand.ts";
import type { PositionAction } from "./card-routing.ts";

const DAILY_CAP = "max_replies_per_day";
/** A draft that has left, or is about to. One that failed may have left all the same, and can be retried. */
const COUNTED_STATES = [...APPROVED_APPROVAL_STATES, "applying", "applied", "apply_failed"] as const;

/** Whether one more reply stays within the action's mandate. A limit that can't be measured here is never within. */
export function checkDraftMandate(brand: Brand, actor: Required<Actor>, action?: PositionAction): MandateCheck {
  const { caps, window }: Mandate = action?.mandate ?? { caps: {} };
  const { [DAILY_CAP]: daily, ...otherCaps } = caps;
  const now = Date.parse(brand.clock.now());
  const limits = [
    ...(typeof daily === "number" ? [{ name: DAILY_CAP, most: daily, since: startOfDay(brand, now) }] : []),
    ...(window ? [{ name: "max_count", most: window.max_count, since: now - (window.days ?? 1) * DAY_MS }] : []),
  ];
  const caps_hit = limits.filter((limit) => isUsedUp(brand, actor, limit)).map(({ name }) => name);
  // Cards are indexed by the person whom they reach, so those that go to somebody else can't be counted.
  const isCounted = limits.length === 0 || action?.route_to === "role_holder";
  const isMeasured = isCounted && Object.keys(typeof daily === "number" ? otherCaps : caps).length === 0;
  return { within: isMeasured && caps_hit.length === 0, caps_hit };
}

function isUsedUp(
  { cards }: Brand,
  { person_id, assignment_id }: Required<Actor>,
  { most, since }: { most: number; since: number },
): boolean {
  const allowed = Math.max(0, Math.min(Math.floor(most), Number.MAX_SAFE_INTEGER));
  const replies = cards.idsOf({
    person_id,
    position_id: assignment_id,
    kind: "outbound_draft",
    state: COUNTED_STATES,
    order: "ended",
    since_ms: since,
    limit: allowed,
  });
  return replies.length >= allowed;
}

function startOfDay({ id, server }: Brand, now: number): number {
  const zone = resolveTimeZone(server.identity.getWorkspace(id)?.tz);
  return Temporal.Instant.fromEpochMilliseconds(now).toZonedDateTimeISO(zone).startOfDay().epochMilliseconds;
}
