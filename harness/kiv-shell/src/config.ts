import { assertPositiveFinite, MAX_TIMER_DELAY_MS } from "@quorvane-ai/kiv-util-timeout";
import { type Resolved, Schema } from "@quorvane-ai/plaxen";

/** The settings of every executor. They are read at each use, so a change holds for the next command. */
export const shellConfig = Schema.object({
  cwd: Schema.string()
    .volatile()
    .description("Where commands run that name no directory; by default where the harness was started."),
  timeoutMs: Schema.number()
    .default(120_000)
    .volatile()
    .description("How long a command may run that asks for no time of its own, in milliseconds."),
  maxTimeoutMs: Schema.number()
    .default(600_000)
    .volatile()
    .description("The longest time that a command can ask for, in milliseconds."),
  maxOutputBytes: Schema.number()
    .default(30_000)
    .volatile()
    .description("How much of each output stream is kept in memory, in bytes. Of longer ones, the end is kept."),
  maxSpillBytes: Schema.number()
    .default(100 * 1024 * 1024)
    .volatile()
    .description("Up to this size in bytes, a longer stream also goes to a file, whole."),
  graceMs: Schema.number()
    .default(5000)
    .volatile()
    .description("How long a command gets to end by itself before it is killed, in milliseconds."),
}).default({});

export type ShellConfig = Resolved<typeof shellConfig>;

/** The settings at one moment. */
export interface ShellSettings {
  readonly cwd: string | undefined;
  readonly timeoutMs: number;
  readonly maxTimeoutMs: number;
  readonly maxOutputBytes: number;
  readonly maxSpillBytes: number;
  readonly graceMs: number;
}

/** Fails when no command could run with them. `label` is the executor's name. */
export function currentSettings(config: ShellConfig, label: string): ShellSettings {
  const positive = (key: Exclude<keyof ShellConfig, "cwd">): number => {
    const value: unknown = config[key].get();
    assertPositiveFinite(`${label}: ${key}`, value);
    return value;
  };
  const settings = {
    cwd: config.cwd.get() ?? undefined,
    timeoutMs: positive("timeoutMs"),
    maxTimeoutMs: positive("maxTimeoutMs"),
    maxOutputBytes: positive("maxOutputBytes"),
    maxSpillBytes: positive("maxSpillBytes"),
    graceMs: positive("graceMs"),
  };
  if (settings.graceMs > MAX_TIMER_DELAY_MS) {
    throw new RangeError(`${label}: graceMs must be no greater than ${MAX_TIMER_DELAY_MS}`);
  }
  return settings;
}
