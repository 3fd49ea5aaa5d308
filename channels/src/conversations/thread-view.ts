export interface Utterance {
  id: string;
  parent_id?: string;
  /** The source's own counts only where the parent isn't in the list. */
  depth: number;
  author?: string;
  /** "ours", "originator", "moderator", or another role of the source. */
  role: string;
  /** Present when it is no real contribution. */
  noise?: unknown;
  at?: string;
  /** Its state at the source, such as "removed" or "edited". */
  status?: string;
}

export interface Participant {
  name: string;
  role: string;
  count: number;
}

export type ThreadStatus = "ended" | "replyable" | "replied";

export interface ThreadInput<Item extends Utterance = Utterance> {
  source: string;
  id: string;
  title?: string;
  place?: string;
  url?: string;
  utterances: Item[];
  /** How many utterances the source left out. */
  collapsed?: number;
  ended?: boolean;
  locked?: boolean;
  archived?: boolean;
  watermark?: string;
  read_at: string;
}

/** A conversation of any source, as people and agents are shown it. */
export interface ThreadView<Item extends Utterance = Utterance> extends Omit<ThreadInput<Item>, "ended"> {
  participants: Participant[];
  status: ThreadStatus;
  our_last_reply_at?: string;
  /** With the collapsed ones. */
  total: number;
}

/** Nobody can read these any more: they neither ask for a reply nor are one. */
const GONE = new Set(["removed", "deleted"]);

export function finishThread<Item extends Utterance>(input: ThreadInput<Item>): ThreadView<Item> {
  const { ended, locked, archived, collapsed: leftOut = 0, ...carried } = input;
  const utterances = orderUtterances(input.utterances);
  const collapsed = leftOut > 0 ? Math.floor(leftOut) : 0;
  const our_last_reply_at = latestAt(utterances.filter(isOurs));
  return {
    ...carried,
    participants: participantsOf(utterances),
    status: statusOf(utterances, Boolean(ended || locked || archived)),
    ...(our_last_reply_at && { our_last_reply_at }),
    ...(locked && { locked }),
    ...(archived && { archived }),
    utterances,
    total: utterances.length + collapsed,
    ...(collapsed > 0 && { collapsed }),
  };
}

/** Depth first, each id once. Those on a loop of parents come last. */
export function orderUtterances<Item extends Utterance>(list: readonly Item[]): Item[] {
  const unplaced = new Map<string, Item>();
  for (const item of list) if (!unplaced.has(item.id)) unplaced.set(item.id, item);
  const childrenOf = Map.groupBy(unplaced.values(), ({ id, parent_id }) =>
    parent_id !== undefined && parent_id !== id && unplaced.has(parent_id) ? parent_id : undefined,
  );

  // No recursion: a chain of replies may be deeper than the call stack.
  const stack = (childrenOf.get(undefined) ?? []).map((root) => ({ ...root })).toReversed();
  const ordered: Item[] = [];
  for (let item = stack.pop(); item; item = stack.pop()) {
    ordered.push(item);
    unplaced.delete(item.id);
    for (const child of childrenOf.get(item.id)?.toReversed() ?? []) stack.push({ ...child, depth: item.depth + 1 });
  }
  return [...ordered, ...unplaced.values().map((item) => ({ ...item }))];
}

export function participantsOf(list: readonly Utterance[]): Participant[] {
  const participants = new Map<string, Participant>();
  for (const { author, role, noise } of list) {
    if (!author || noise) continue;
    const key = JSON.stringify([role, author.toLowerCase()]);
    const participant = participants.get(key) ?? { name: author, role, count: 0 };
    participants.set(key, { ...participant, count: participant.count + 1 });
  }
  return [...participants.values()];
}

export function statusOf(list: readonly Utterance[], ended: boolean): ThreadStatus {
  if (ended) return "ended";
  const theirs = latestAt(list.filter((item) => !isOurs(item)));
  if (!theirs) return list.some((item) => isOurs(item) && isLive(item)) ? "replied" : "replyable";
  const ours = latestAt(list.filter(isOurs));
  return ours && Date.parse(ours) >= Date.parse(theirs) ? "replied" : "replyable";
}

function latestAt(list: readonly Utterance[]): string | undefined {
  const times = list.filter(isLive).flatMap(({ at = "" }) => (Number.isNaN(Date.parse(at)) ? [] : [at]));
  return times.toSorted((a, b) => Date.parse(a) - Date.parse(b)).at(-1);
}

function isOurs({ role }: Utterance): boolean {
  return role === "ours";
}

function isLive({ status = "" }: Utterance): boolean {
  return !GONE.has(status);
}
