import { ASSISTANT_POSITION_ID, OWNER_POSITION_ID } from "../documents/role-ids.ts";
import { MIN_SEPARATION, routeWithinPosition, settleAlways } from "./route-result.ts";
import { namedRole, routeText, scoreRouteRoles, type RouteProfile } from "./route-terms.ts";

export interface NamedPosition {
  id: string;
  name: string;
  aliases?: readonly string[];
}

export interface FanoutPosition extends NamedPosition {
  /** In the order of preference. */
  duties: readonly RouteProfile[];
}

/** One thing out of a meeting or a message, as a model has drawn it out. */
export interface FanoutDraft {
  kind: "task" | "note" | "memory";
  text: string;
  /** The position and the duty that it seems meant for, by id or name. */
  position?: string;
  duty?: string;
  why?: string;
  due?: string;
  quote?: string;
}

export interface MeetingDraft extends FanoutDraft {
  /** Why a person has to look at it first. */
  flags?: readonly string[];
}

export interface FanoutItem extends Omit<FanoutDraft, "position" | "duty"> {
  id: string;
  position_id?: string;
  role_id?: string;
  /** It is for the whole brand to know, and no position's in particular. */
  brand?: true;
  /** It is sent only after a person has picked a position. */
  unsure?: { reason: string; candidates: string[] };
}

export const FANOUT_MAX_ITEMS = 20;

export const MEETING_FLAG_ZH: ReadonlyMap<string, string> = new Map([
  ["quote_not_found", "在会议记录里没找到这句原话"],
  ["assignee_not_in_meeting", "被点名的人没参加这场会"],
  ["assignee_external", "被点名的是公司外面的人"],
  ["high_risk_action", "这件事涉及钱或对外承诺，要你先看一眼"],
]);

const WHOLE_BRAND = new Set(["brand", "品牌", "全品牌", "全公司"]);

/** The positions that a text names, in the order in which it names them. */
export function mentionedPositions(positions: readonly NamedPosition[], text: string): string[] {
  const said = matchKey(text);
  const placeOf = ({ name, aliases = [] }: NamedPosition) => {
    const keys = [name, ...aliases].map(matchKey).filter((key) => key.length >= 2);
    return Math.min(...keys.map((key) => said.indexOf(key)).filter((index) => index >= 0));
  };
  return positions
    .filter(isWorking)
    .map((position) => ({ id: position.id, place: placeOf(position) }))
    .filter(({ place }) => Number.isFinite(place))
    .sort((a, b) => a.place - b.place)
    .map(({ id }) => id);
}

/** Where one draft goes. Nothing for a draft without text. What is to be remembered belongs to no position. */
export function resolveFanoutDraft(
  positions: readonly FanoutPosition[],
  { position: wanted = "", duty = "", ...draft }: FanoutDraft,
): Omit<FanoutItem, "id"> | undefined {
  const item = { ...draft, text: draft.text.trim() };
  if (item.text === "") return undefined;
  if (item.kind === "memory") return item;
  if (item.kind === "note" && WHOLE_BRAND.has(matchKey(wanted))) return { ...item, brand: true };
  const working = positions.filter(isWorking);
  const [position, ...rivals] = likelyPositions(working, wanted, `${duty} ${item.text}`);
  if (position && rivals.length === 0) {
    const role_id = dutyIn(position, duty, item.text);
    return { ...item, position_id: position.id, ...(role_id !== undefined && { role_id }) };
  }
  if (position) return { ...item, unsure: unsureAmong([position, ...rivals], "好几个岗位都像，你来定") };
  if (item.kind === "note") return { ...item, brand: true };
  return { ...item, unsure: unsureAmong(working, "看不出该归哪个岗位") };
}

export function resolveMeetingFanout(
  positions: readonly FanoutPosition[],
  drafts: readonly MeetingDraft[],
): { items: FanoutItem[]; flags: Record<string, string[]> } {
  const items: FanoutItem[] = [];
  const held: Record<string, string[]> = {};
  for (const { flags = [], ...draft } of drafts) {
    if (items.length === FANOUT_MAX_ITEMS) break;
    const resolved = resolveFanoutDraft(positions, draft);
    if (!resolved) continue;
    const item = { id: `i${items.length + 1}`, ...resolved };
    items.push(flags.length > 0 ? heldBack(item, flags, positions.filter(isWorking)) : item);
    if (flags.length > 0) held[item.id] = [...flags];
  }
  return { items, flags: held };
}

function heldBack(item: FanoutItem, flags: readonly string[], working: readonly NamedPosition[]): FanoutItem {
  const { position_id: _position, role_id: _role, brand: _brand, ...rest } = item;
  return { ...rest, unsure: unsureAmong(working, flags.map((flag) => MEETING_FLAG_ZH.get(flag) ?? flag).join("；")) };
}

/** Those that the draft was meant for, else those that its text names, else those whose duties fit it best. */
function likelyPositions(working: readonly FanoutPosition[], wanted: string, text: string): FanoutPosition[] {
  const byId = working.filter(({ id }) => id === wanted);
  if (byId.length > 0) return byId;
  for (const words of [wanted, text]) {
    const ids = mentionedPositions(working, words);
    if (ids.length > 0) return working.filter(({ id }) => ids.includes(id));
  }
  const scored = working.map((position) => ({
    position,
    score: scoreRouteRoles(text, position.duties)[0]?.score ?? 0,
  }));
  const total = scored.reduce((sum, { score }) => sum + score, 0);
  const best = Math.max(...scored.map(({ score }) => score));
  const isClose = (score: number) => score > 0 && (best - score) / total < MIN_SEPARATION;
  return scored.filter(({ score }) => isClose(score)).map(({ position }) => position);
}

function dutyIn({ duties }: FanoutPosition, wanted: string, text: string): string | undefined {
  const names = duties.map(({ role_id, role_name }) => ({ role_id, names: [role_id, role_name] }));
  return namedRole(wanted, names) ?? settleAlways(routeWithinPosition(text, duties), duties).picked;
}

function unsureAmong(positions: readonly NamedPosition[], reason: string): FanoutItem["unsure"] {
  return { reason, candidates: positions.map(({ id }) => id) };
}

/** The owner's position and the assistant's hand work out. They aren't handed any. */
function isWorking({ id }: NamedPosition): boolean {
  return id !== OWNER_POSITION_ID && id !== ASSISTANT_POSITION_ID;
}

function matchKey(text: string): string {
  return routeText(text).replaceAll(" ", "");
}
