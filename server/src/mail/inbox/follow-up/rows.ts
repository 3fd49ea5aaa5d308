/*
 * Describes the stored state of followed-up threads and gives the operations on it. Rows are keyed
 * by thread_id, so a thread has at most one. The accessors keep no copy: each goes through the
 * JsonFile, and a change writes a new threads object.
 */
import type { JsonFile, JsonFileForm } from "@plenvaro/core";
import { z } from "zod";

/**
 * Also worded into the rule's plain text, so changing the number changes what people read there.
 */
export const BUSINESS_DAYS = 3;
export const MAX_NUDGES = 2;

/** How the list of rules shows the chaser. */
export const FOLLOW_UP_RULE_VIEW = {
  id: "mrule_system_follow_up",
  name: "回信跟进",
  system: true,
  enabled: true,
  plain: `我们问了、对方 ${BUSINESS_DAYS} 个工作日没回 → 起草一封提醒（等你批），最多 ${MAX_NUDGES} 次`,
};

/** The file isn't sealed: subject and recipient are read from the message `anchor_id`, our last one. */
const FollowUpRow = z.object({
  thread_id: z.string(),
  account: z.string(),
  anchor_id: z.string(),
  anchor_at: z.string(),
  nudged_at: z.string().optional(),
  nudges: z.number(),
  state: z.enum(["waiting", "carded", "stopped"]),
  stopped_reason: z.string().optional(),
  card_id: z.string().optional(),
  wait_until: z.string().optional(),
  promised_reply_at: z.string().optional(),
  due_at: z.string(),
  updated_at: z.string(),
});
export type FollowUpRow = z.infer<typeof FollowUpRow>;

const FollowUpFile = z.object({ threads: z.record(z.string(), FollowUpRow) });
type FollowUpFile = z.infer<typeof FollowUpFile>;

export const FOLLOW_UP_FILE_FORM: JsonFileForm<FollowUpFile> = {
  initial: { threads: {} },
  // Throws when the content doesn't fit. Zod drops keys that the schema doesn't name, so a new
  // field must be added there to survive.
  parse: (json) => FollowUpFile.parse(json),
};

export function followUpRows(file: JsonFile<FollowUpFile>) {
  return {
    all: (): FollowUpRow[] => Object.values(file.read().threads),
    // A sender chooses a thread's id.
    get: (id: string): FollowUpRow | undefined =>
      Object.hasOwn(file.read().threads, id) ? file.read().threads[id] : undefined,
    // Replaces the whole row, so a caller changing one field must pass the others along.
    put: (row: FollowUpRow): void => file.write({ threads: { ...file.read().threads, [row.thread_id]: row } }),
    remove(id: string): void {
      const { [id]: _, ...threads } = file.read().threads;
      file.write({ threads });
    },
  };
}
