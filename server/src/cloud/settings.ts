import type { JsonFileForm } from "@plenvaro/core";
import { z } from "zod";

const Level = z.string().regex(/^[a-z][\w-]{0,39}$/);

/** From where a brand takes one kind of data: the levels in the order in which they are tried. */
export const DataRoute = z.strictObject({ order: z.array(Level).max(10), disabled: z.array(Level).max(10) });
export type DataRoute = z.infer<typeof DataRoute>;

const PendingTasks = z.array(z.unknown());

const Settings = z.object({
  version: z.literal(1),
  /** By capability. */
  sources: z.record(z.string(), DataRoute).default({}),
  caps: z.object({ per_action_credits: z.number(), per_day_credits: z.number() }).partial().default({}),
  /** The tasks at the cloud that nobody has collected yet. */
  data_tasks: PendingTasks.default([]),
  search: z
    .object({ choice: z.enum(["official", "byo", "none"]), provider: z.string().optional() })
    .default({ choice: "official" }),
  /** The owner has been told that the credits run low, and they haven't risen since. */
  is_low: z.boolean().default(false),
});
export type CloudSettings = z.infer<typeof Settings>;

export const CLOUD_SETTINGS_FORM: JsonFileForm<CloudSettings> = {
  initial: Settings.parse({ version: 1 }),
  parse: (json) => Settings.parse(json),
};
