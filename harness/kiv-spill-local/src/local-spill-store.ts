/*
 * Joins writing and sweeping into one spill store service and decides which root directory both
 * work on. A save goes to the configured root, or else to a default root that is made at the first
 * save and checked at each later one. The sweep loop starts in the constructor and reads the same
 * two fields anew at each run, so a default root made later is treated as the one in use from the
 * next run on.
 */
import { tmpdir } from "node:os";
import { resolve } from "node:path";
import { type SaveTextRequest, SpillLocator, type SpillReference, SpillStore } from "@quorvane-ai/kiv-spill";
import { assertPositiveFinite } from "@quorvane-ai/kiv-util-timeout";
import { type Resolved, Schema } from "@quorvane-ai/plaxen";
import type { Context } from "@quorvane-ai/trellon";
import { createDefaultRoot, isOwnDirectory } from "./default-root.ts";
import { saveTextFile } from "./spill-file.ts";
import { gatherSweepRoots, sweepRoot } from "./sweep.ts";

const DAY_MS = 86_400_000;
const RETRIEVAL_HINT = "Open it with read, in parts (offset and limit), or search it for what you need.";

const Config = Schema.object({
  root: Schema.string().description("Where the files go; by default a private directory in the temporary directory."),
  retentionDays: Schema.number().default(30).description("How long a file is kept."),
}).default({});

/** Keeps each text in a file of its session's directory. Old files are swept in the background, at the start and daily. */
export class LocalSpillStore extends SpillStore {
  static readonly Config = Config;

  private readonly configuredRoot: string | undefined;
  private defaultRoot: string | undefined;

  constructor(ctx: Context, { root, retentionDays }: NonNullable<Resolved<typeof Config>>) {
    super(ctx);
    assertPositiveFinite("spill-local: retentionDays", retentionDays);
    // An empty `root` counts as unset. A relative one is resolved here once, so a later change of
    // the working directory can't move it.
    this.configuredRoot = root ? resolve(root) : undefined;
    ctx.effect(() => this.keepSweeping(retentionDays * DAY_MS), "spill sweep");
  }

  async saveText({ owner, suggestedName, content }: SaveTextRequest): Promise<Required<SpillReference>> {
    const root = this.configuredRoot ?? (await this.ensureDefaultRoot());
    const { path, bytes } = await saveTextFile({ root, sessionId: owner.sessionId, suggestedName, content });
    return { locator: SpillLocator(path), retrievalHint: RETRIEVAL_HINT, path, bytes };
  }

  /** Once another process has swept it away, anybody could take its name. So it is never made again under that name. */
  private async ensureDefaultRoot(): Promise<string> {
    const known = this.defaultRoot;
    if (known !== undefined && (await isOwnDirectory(known))) return known;
    this.defaultRoot = await createDefaultRoot();
    return this.defaultRoot;
  }

  private keepSweeping(retentionMs: number): () => Promise<void> {
    const ending = new AbortController();
    const sweep = (): Promise<void> => this.sweep(Date.now() - retentionMs, ending.signal);
    // Each daily run is chained behind the one before, so the sweeps of one store don't overlap,
    // and `latest` settles after them all. The chain needs sweeps that don't reject, since `then`
    // would skip the runs after a failure.
    let latest = sweep();
    const timer = setInterval(() => {
      latest = latest.then(sweep);
    }, DAY_MS).unref();
    // The timer goes first, so that no run is added. The abort ends a running sweep at its next
    // check, and the promise lets the caller wait for that.
    return () => {
      clearInterval(timer);
      ending.abort();
      return latest;
    };
  }

  private async sweep(cutoffMs: number, signal: AbortSignal): Promise<void> {
    // The message holds paths, and a percent sign in one must not be taken for a format.
    const warn = (message: string): void => this.ctx.logger.warn("%s", message);
    for (const root of await gatherSweepRoots(this.configuredRoot ?? this.defaultRoot, warn, tmpdir(), signal)) {
      if (!signal.aborted) await sweepRoot(root, cutoffMs, warn, signal);
    }
  }
}
