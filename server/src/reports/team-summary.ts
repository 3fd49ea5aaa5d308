/*
 * Builds the owner's summary of a brand: five panels, up to two signals and what happened today.
 * Once the caller is known to hold the owner role, three contexts are read side by side: a base as
 * the owner, one for content as an SEO position, and one for support merged from all support
 * positions. The panel readers share them as one input, and today's events are read from local
 * midnight on.
 */
import { ApiError, type DeskPosition, type TeamSummary } from "@plenvaro/api";
import type { Actor } from "@plenvaro/contracts";
import { baseRoleId } from "@plenvaro/contracts/team";
import {
  readContent,
  readKol,
  readSocial,
  readStore,
  readSupport,
  startOfDay,
  type QueryContext,
} from "@plenvaro/deck/blocks";
import { BATTLE_EVENT_TYPES, battleReport } from "@plenvaro/deck/reports";
import { OWNER_ROLE_ID } from "@plenvaro/roles";
import type { Workstation } from "../workstation/workstation.ts";
import type { ReportScope } from "./reports.ts";

/** As far back as the social panel looks, which looks furthest. */
const DAYS = 30;

export async function teamSummary({ brand, desk, org }: ReportScope, actor: Actor): Promise<TeamSummary> {
  const owner = desk.positions(actor).find(({ role_id }) => role_id === OWNER_ROLE_ID);
  if (owner === undefined) throw new ApiError("forbidden", "只有这个品牌的所有者能做这件事");
  // One entry for each position, so a person who holds two appears twice.
  const team = org.memberIds().flatMap((person_id) => desk.positions({ person_id }));
  // If one of the three reads rejects, the whole summary does.
  const [base, content, support] = await Promise.all([
    desk.queryContext(owner, { sources: ["shop", "social", "kol"], days: DAYS }),
    contentContext(desk, team),
    supportContext(desk, team),
  ]);
  const input = { base, content, support, held: team.map(({ role_id }) => role_id) };
  // These two are kept by name because each feeds both a panel and a signal.
  const sales = readStore(input);
  const replies = readSupport(input);

  // Local midnight as a UTC time. With an offset of 480 minutes, 01:00 UTC is 09:00 local, so the
  // day began at 16:00 UTC on the day before.
  const since_at = new Date(startOfDay(Date.parse(base.now), base.tz_offset_minutes)).toISOString();
  // A panel carries either its gap or its finding. A signal that its reader didn't give has no key
  // at all, which keeps it apart from a change or a count of zero.
  return {
    computed_at: base.now,
    panels: [sales, readContent(input), readSocial(input), readKol(input), replies].map((reading) =>
      "gap" in reading ? { status: "gap", ...reading.gap } : { status: "ok", ...reading.finding },
    ),
    signals: {
      ...("signal" in sales && { sales_change: sales.signal.change }),
      ...("signal" in replies && { pending_replies: replies.signal.pending }),
    },
    today: battleReport(brand.events.read({ since_at, types: BATTLE_EVENT_TYPES }), base),
  };
}

/** Of an SEO position that may read the shop, where there is one. */
async function contentContext(desk: Workstation, team: readonly DeskPosition[]): Promise<QueryContext | undefined> {
  const positions = team.filter(({ role_id }) => baseRoleId(role_id) === "dtc.seo");
  // Without an SEO position this is undefined, and no query is made.
  const position = positions.find(({ position_id }) => desk.mayRead(position_id, "shop")) ?? positions[0];
  return position && desk.queryContext(position, { sources: ["shop", "gsc"] });
}

/** Where several people do support, their cards count together, and a card that two of them share counts once. */
async function supportContext(desk: Workstation, team: readonly DeskPosition[]): Promise<QueryContext | undefined> {
  const positions = team.filter(({ role_id }) => baseRoleId(role_id) === "dtc.support");
  const contexts = await Promise.all(positions.map((one) => desk.queryContext(one, { sources: ["approvals"] })));
  const [first] = contexts;
  // If one person has cards A and B and another B and C, three remain. For a shared card the later
  // copy is kept.
  const cards = new Map(contexts.flatMap(({ approvals }) => approvals).map((card) => [card.id, card]));
  // The sources are joined without merging, so each position's own state stays in the list. All
  // other fields come from the first context, and without a support position there is none.
  return first && { ...first, sources: contexts.flatMap(({ sources }) => sources), approvals: [...cards.values()] };
}
