/*
 * Finds conversations that were opened about a thread but never used, and archives those that are
 * in the wrong place. All data comes through the port, so the rules here depend on no store. The
 * test for one matter runs from its own fields to counts and then to the route of the thread, and
 * stops at the first answer.
 */
import { baseRoleId } from "@plenvaro/contracts/team";
import type { Matter } from "@plenvaro/work";

export interface OrphanPort {
  conversationMatters(): Matter[];
  timelineCount(matter_id: string): number;
  todoCount(matter_id: string): number;
  roleOf(position_id: string): string | undefined;
  mattersPinning(thread_id: string): Matter[];
  /** Where the thread was routed, such as "support". */
  threadRoute(thread_id: string): Promise<string | undefined>;
  archive(matter: Matter): void;
  audit?(record: { archived: number; matter_ids: string[] }): void;
}

const SUPPORT_ROLES = new Set(["dtc.support", "dtc.live-chat", "dtc.community-support"]);

/** By route: whether a role may keep such a thread. */
const ROLE_FITS = new Map<string | undefined, (role_id: string) => boolean>([
  ["support", (role_id) => SUPPORT_ROLES.has(role_id)],
  ["kol", (role_id) => role_id.startsWith("kol.")],
  ["b2b", (role_id) => role_id.startsWith("b2b.")],
]);

/** An empty conversation about a thread that another position works on, or that doesn't belong to its role. */
export async function isOrphanConversation(port: OrphanPort, matter: Matter): Promise<boolean> {
  const { id, kind, status, archived_at, position_id, context } = matter;
  const [thread, ...more] = context.pinned;
  if (kind !== "conversation" || archived_at !== undefined || status === "closed") return false;
  // Exactly one pinned item, and it must be a thread. A second pin keeps the conversation.
  if (thread?.type !== "thread" || more.length > 0) return false;
  if (port.timelineCount(id) > 0 || port.todoCount(id) > 0) return false;
  const others = port.mattersPinning(thread.id).filter((other) => other.position_id !== position_id);
  // One matter of another position with a timeline entry is enough. This is settled before the
  // route, so it holds for routes without a rule too.
  if (others.some((other) => port.timelineCount(other.id) > 0)) return true;
  const fits = ROLE_FITS.get(await port.threadRoute(thread.id));
  // A thread with no route, or one that the table lacks, gives no ground for archiving.
  if (!fits) return false;
  const role_id = position_id === undefined ? undefined : port.roleOf(position_id);
  // A matter without a position or a known role counts as a misfit. On route "kol", a base role
  // "dtc.support" is a misfit too.
  return role_id === undefined || !fits(baseRoleId(role_id));
}

export async function archiveOrphanConversations(port: OrphanPort): Promise<{ scanned: number; archived: string[] }> {
  const conversations = port.conversationMatters();
  const archived: string[] = [];
  for (const matter of conversations) {
    if (!(await isOrphanConversation(port, matter))) continue;
    port.archive(matter);
    archived.push(matter.id);
  }
  // A run that archives nothing leaves no audit record.
  if (archived.length > 0) port.audit?.({ archived: archived.length, matter_ids: archived });
  return { scanned: conversations.length, archived };
}
