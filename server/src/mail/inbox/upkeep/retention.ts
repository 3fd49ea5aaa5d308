/*
 * Keeps the local message store in bounds with two jobs: one prunes old threads, the other moves
 * sandbox records into a store of their own. Pruning first collects the ids that current work
 * still points to and passes them on with the caller's own veto. It then erases the raw copies
 * named in the prune report. Each job appends an event only when it changed something, and returns
 * its report either way.
 */
import {
  detachSandboxMessages,
  pruneMessageStore,
  SqliteMessageStore,
  type PruneReport,
  type SandboxDetachReport,
} from "@plenvaro/channels/messages";
import { MESSAGES_SANDBOX_FILE } from "@plenvaro/channels/migrations";
import { referencedByCards } from "../../index.ts";
import type { InboxContext } from "../context.ts";

export const MAIL_RETENTION_DAYS = 365;

const ACTOR = { kind: "system", id: "messages" } as const;

/** Deletes the local copies of conversations that have long been quiet. The mailbox keeps its own. */
export function pruneMail(context: InboxContext, now: string, keepThread: (thread_id: string) => boolean): PruneReport {
  const { brand, store, mailboxes } = context;
  const input = {
    retention_days: MAIL_RETENTION_DAYS,
    now_ms: Date.parse(now),
    referenced: referencesOf(context),
    keepThread,
  };
  // The store goes first, because only its report tells which raw copies have lost their mail.
  const report = pruneMessageStore(store, input);
  const { raw_refs, ...counts } = report;
  try {
    // A failure here is reported and not thrown. The threads are gone from the store by now, so
    // the event below must still be appended and the report returned.
    if (raw_refs.length > 0) mailboxes.raw.eraseAll(raw_refs);
  } catch (error) {
    brand.server.report("mail_prune_raw_failed", error);
  }
  if (counts.threads > 0) {
    brand.events.append({
      type: "privacy.mail_pruned",
      actor: ACTOR,
      correlation: { trace_id: `tr_mail_prune_${now}` },
      payload: counts,
    });
  }
  return report;
}

/**
 * One set mixes the ids of pinned items in open or waiting matters, those that cards refer to, and
 * the threads of held sends. A hold without a thread adds nothing, since flatMap drops the empty
 * array.
 */
function referencesOf({ brand, store, work }: InboxContext): Set<string> {
  const matters = work.listMatters({ status: ["open", "waiting"], archived: false });
  const pinned = matters.flatMap(({ context }) => context.pinned.map(({ id }) => id));
  const onCards = referencedByCards(brand);
  return new Set([...pinned, ...onCards, ...store.heldSends().flatMap(({ input }) => input.thread_id ?? [])]);
}

/** Moves rehearsed mail out of the real inbox. Its store is opened only when there is some. */
export function sandboxDetached({ brand, store }: InboxContext): SandboxDetachReport {
  let sandbox: SqliteMessageStore | undefined;
  // The sandbox store is opened by the first put and reused by later ones.
  const report = detachSandboxMessages(store, {
    put: (record) => (sandbox ??= new SqliteMessageStore(brand.openStore(MESSAGES_SANDBOX_FILE))).put(record),
  });
  if (report.moved > 0) {
    const correlation = { trace_id: `tr_msg_sbx_${brand.clock.now()}` };
    brand.events.append({ type: "inbound.sandbox_detached", actor: ACTOR, correlation, payload: { ...report } });
  }
  return report;
}
