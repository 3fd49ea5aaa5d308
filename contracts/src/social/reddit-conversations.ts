import { isRecord } from "@quorvane-ai/kiv-util-values/guards";
import { listOf, recordOf, recordsOf, textOf } from "../text/lenient.ts";

type ParentOf = (fullname: string) => string | undefined;

export interface ThreadComment {
  fullname: string;
  parent_fullname?: string;
}

/** The thread as far as it was read around a target. */
export interface ConversationLine {
  utterances: readonly { id: string; parent_id?: string }[];
}

/**
 * The conversation that a reply to `target` enters: the target, the comments above it, the direct answers to any of
 * these, and everything below the target. `parentOf` is asked in lower case.
 */
export function inRedditConversation(fullname: string, parentOf: ParentOf, target: string): boolean {
  return conversationOf(idOf(target), parentOf)(idOf(fullname));
}

/** The comments of a thread that belong to the target's conversation; all of them where its place isn't known. */
export function redditPriorInConversation<Comment extends ThreadComment>(
  list: readonly Comment[],
  line?: ConversationLine,
  target?: string,
): Comment[] {
  const comments = (listOf(list) as Comment[]).filter((entry) => isRecord(entry) && !isPost(idOf(entry.fullname)));
  const targetId = idOf(target);
  if (!isRecord(line) || targetId === "") return comments;
  const utterances = recordsOf(recordOf(line).utterances);
  const parents = new Map(utterances.map(({ id, parent_id }) => [idOf(id), idOf(parent_id)]));
  if (!isPost(targetId) && !parents.has(targetId)) return comments;
  for (const { fullname, parent_fullname } of comments) {
    if (!parents.get(idOf(fullname))) parents.set(idOf(fullname), idOf(parent_fullname));
  }
  const belongs = conversationOf(targetId, (id) => parents.get(id));
  return comments.filter(({ fullname }) => belongs(idOf(fullname)));
}

function conversationOf(target: string, parentOf: ParentOf): (id: string) => boolean {
  const above = (id: string) => idOf(parentOf(id));
  const branch = new Set<string>();
  for (let id = target; id !== "" && !isPost(id) && !branch.has(id); id = above(id)) branch.add(id);

  // Remembered, so that a long chain of replies is walked once and not once for each of them.
  const leadsToTarget = new Map([[target, true]]).set("", false);
  function isBelowTarget(comment: string): boolean {
    const walked = new Set<string>();
    let id = above(comment);
    for (; !leadsToTarget.has(id) && !walked.has(id); id = above(id)) walked.add(id);
    const isBelow = leadsToTarget.get(id) ?? false;
    for (const passed of walked) leadsToTarget.set(passed, isBelow);
    return isBelow;
  }

  return (id) => branch.has(id) || branch.has(above(id)) || isBelowTarget(id);
}

function idOf(fullname: unknown): string {
  return textOf(fullname).trim().toLowerCase();
}

function isPost(id: string): boolean {
  return id.startsWith("t3_");
}
