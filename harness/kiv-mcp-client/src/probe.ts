/*
 * Connects to a server once, lists its tools and closes the connection again. Expanding the
 * credentials, connecting and listing run in that order under one shared deadline, and a failure
 * in them becomes a finding with masked text, not an exception. Closing follows either outcome,
 * and its result stands beside the finding.
 */
import { assertPositiveFinite, MAX_TIMER_DELAY_MS } from "@quorvane-ai/kiv-util-timeout";
import { isRecord, waitFor } from "@quorvane-ai/kiv-util-values";
import type { Context } from "@quorvane-ai/trellon";
import type { ClientConfig } from "./config.ts";
import { withDeadline } from "./errors.ts";
import { Generation } from "./generation.ts";
import { ServerSite } from "./server-site.ts";
import type { ClosureResult } from "./status.ts";

export interface ProbeOptions {
  readonly timeoutMs?: number;
  readonly maxPages?: number;
  readonly maxToolNames?: number;
  readonly signal?: AbortSignal;
}

type Finding =
  /** `truncated`: the server has more tools than are named. */
  | { readonly ok: true; readonly toolNames: readonly string[]; readonly truncated: boolean }
  | { readonly ok: false; readonly error: string };

export type ProbeOutcome = Finding & { readonly closure: ClosureResult };

/** Tries a server on a connection of its own, and registers nothing. */
export async function probeServer(
  ctx: Context,
  config: ClientConfig,
  options: ProbeOptions = {},
): Promise<ProbeOutcome> {
  const { timeoutMs = 30_000, maxPages = 20, maxToolNames = 100, signal } = options;
  // Bad options reject the call before there is a connection to close.
  assertPositiveFinite("probeServer: timeoutMs", timeoutMs);
  for (const [key, value] of Object.entries({ maxPages, maxToolNames })) {
    if (!Number.isSafeInteger(value) || value < 1)
      throw new RangeError(`probeServer: ${key} must be a positive safe integer`);
  }
  const site = new ServerSite(ctx, config);
  // If expanding takes 10 s of 30 s, connecting and listing share the other 20 s. The cap matters
  // because Node fires an overlong timer almost at once.
  const endsAt = performance.now() + Math.min(timeoutMs, MAX_TIMER_DELAY_MS);
  const inTime = <T>(work: Promise<T>): Promise<T> =>
    withDeadline(waitFor(work, signal), endsAt - performance.now(), `the probe took more than ${timeoutMs} ms`);

  let generation: Generation | undefined;
  let finding: Finding;
  try {
    // Assigned before connecting, so that a failed or late connect still gets closed.
    generation = new Generation(site, await inTime(site.expand()));
    await inTime(generation.connect());
    const { tools, complete } = await inTime(generation.listTools(maxPages));
    // Entries without a string name are dropped and don't count towards the limit.
    const names = tools.flatMap((tool) =>
      isRecord(tool) && typeof tool.name === "string" ? site.redact(tool.name) : [],
    );
    finding = {
      ok: true,
      toolNames: names.slice(0, maxToolNames),
      truncated: !complete || names.length > maxToolNames,
    };
  } catch (error) {
    finding = { ok: false, error: site.diagnose(error) };
  }
  // Not under the deadline: closing has its own time limits, so the probe can outlast `timeoutMs`.
  return { ...finding, closure: (await generation?.close()) ?? { closeConfirmed: true } };
}
