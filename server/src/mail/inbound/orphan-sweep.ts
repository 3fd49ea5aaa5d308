/*
 * Hands the brand's work store, role assignments and mail to archiveOrphanConversations as
 * callbacks, and leaves to it the choice of what is archived.
 */
import { work as workFeature } from "../../work/feature.ts";
import { archiveOrphanConversations } from "../../work/index.ts";
import { EMAIL_ACTOR, type MailContext } from "../mail-context.ts";

/** Archives the empty conversations whose thread another position has taken. */
export async function sweepOrphanConversations({ brand, messages }: MailContext): Promise<void> {
  const { work } = await brand.use(workFeature);
  await archiveOrphanConversations({
    conversationMatters: () => work.listMatters({ kind: "conversation", status: ["open", "waiting"], archived: false }),
    timelineCount: (matter_id) => work.store.countMatterEvents(matter_id),
    todoCount: (matter_id) => work.listTodos({ matter_id }).length,
    roleOf: (assignment_id) => brand.server.roles.assignments.get(assignment_id)?.role_id,
    mattersPinning: (thread) => work.listMatters({ thread }),
    // The last message in the list whose route isn't inbox decides: support, then inbox gives
    // support. A thread with nothing but inbox mail gives undefined.
    threadRoute: async (thread_id) => messages.thread(thread_id).findLast(({ route }) => route !== "inbox")?.route,
    archive: (matter) => work.store.putMatter({ ...matter, archived_at: work.now() }),
    // Goes to the brand's event log, not to the timeline of the matter.
    audit: (payload) => brand.events.append({ type: "work.orphans_archived", actor: EMAIL_ACTOR, payload }),
  });
}
