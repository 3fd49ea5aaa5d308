import { resolve } from "node:path";
import { visibleMessagesOf } from "@quorvane-ai/kiv-agent";
import type { UserMessage } from "@quorvane-ai/kiv-llm";
import type {} from "@quorvane-ai/kiv-sandbox-policy";
import type { Session } from "@quorvane-ai/kiv-session";
import type { ProjectionHandle } from "@quorvane-ai/kiv-session-projection";
import type {} from "@quorvane-ai/kiv-working-directory";
import type { Context } from "@quorvane-ai/trellon";
import { type InstructedDirectories, INSTRUCTIONS_KIND, visibleInstructions } from "./changes.ts";
import { composeInstructions } from "./compose.ts";
import type { Settings } from "./config.ts";
import { type Discovery, InstructionFinder, type Search } from "./discovery.ts";
import { diskOf } from "./disk.ts";
import { descendantDirsBetween, findProject, type Project } from "./project.ts";

/** A search costs as much as all the rest of a step. Quick steps that had nothing to do with files share one. */
const SEARCH_LIFETIME_MS = 500;

/** So many directories without instructions are still searched after a touch, in case a file is added there. */
const MAX_RECENT_DIRECTORIES = 32;

interface SearchResult {
  readonly project: Project;
  readonly found: Discovery;
  readonly startedAt: number;
}

export interface Surroundings {
  readonly ctx: Context;
  readonly settings: Settings;
  readonly instructed: ProjectionHandle<InstructedDirectories>;
}

/** Knows where the instructions of one live session are to be looked for, and what its model lacks of them. */
export class SessionInstructions {
  private readonly surroundings: Surroundings;
  private readonly session: Session;
  private readonly finder: InstructionFinder;
  private readonly touches = new Set<{ readonly path: string; readonly cwd: string }>();
  /** Where the last search found something. A step may have been rejected, or short of budget, to deliver it. */
  private foundDirectories: readonly string[] = [];
  /** The latest touched first. */
  private recentDirectories: readonly string[] = [];
  private project: Project | undefined;
  private latest: SearchResult | undefined;

  constructor(surroundings: Surroundings, session: Session) {
    this.surroundings = surroundings;
    this.session = session;
    const { ctx, settings } = surroundings;
    this.finder = new InstructionFinder(settings, (message) => ctx.logger.warn("%s", message));
  }

  /** Has the next search go through the directories that lead to a file. */
  touch(path: string): void {
    this.touches.add({ path, cwd: this.cwd() });
  }

  /** Has the next step search anew, however recent the last search is. */
  expireSearch(): void {
    this.latest = undefined;
  }

  /** The same, beginning with the project root, which is otherwise looked for only in a new working directory. */
  forgetProject(): void {
    this.project = undefined;
    this.expireSearch();
  }

  /** What the model must be told beside the surface and the messages that are about to be entered. */
  async desiredMessage(entering: readonly UserMessage[], signal: AbortSignal): Promise<UserMessage | undefined> {
    const { project, found } = this.freshSearch() ?? (await this.search(signal));
    const visible = visibleInstructions([...visibleMessagesOf(this.session, INSTRUCTIONS_KIND), ...entering]);
    return composeInstructions({ project, found, visible, maxBytes: this.surroundings.settings.maxBytes });
  }

  private freshSearch(): SearchResult | undefined {
    const { latest } = this;
    if (!latest || this.touches.size > 0 || latest.project.cwd !== this.cwd()) return undefined;
    return performance.now() - latest.startedAt < SEARCH_LIFETIME_MS ? latest : undefined;
  }

  private async search(signal: AbortSignal): Promise<SearchResult> {
    const { ctx, settings, instructed } = this.surroundings;
    const startedAt = performance.now();
    const disk = diskOf(ctx.get("fs"));
    const cwd = this.cwd();
    const project = this.project?.cwd === cwd ? this.project : await findProject(cwd, settings, disk, signal);
    this.project = project;

    const search = { project, disk, signal };
    const touches = [...this.touches];
    const touched = await Promise.all(touches.map((touch) => directoriesTo(touch.path, touch.cwd, search)));
    const recent = [...new Set([...touched.flat().reverse(), ...this.recentDirectories])];
    const others = [...instructed.stateOf(this.session).directories, ...this.foundDirectories, ...recent];
    const found = await this.finder.discover([...new Set([...project.chain, ...others.sort()])], search);
    for (const touch of touches) this.touches.delete(touch);
    this.recentDirectories = recent.slice(0, MAX_RECENT_DIRECTORIES);
    const inUse = new Set([...found.files, ...found.unavailable].map(({ directory }) => directory));
    this.foundDirectories = [...new Set(others)].filter((directory) => inUse.has(directory));
    this.latest = { project, found, startedAt };
    return this.latest;
  }

  private cwd(): string {
    const { ctx } = this.surroundings;
    const recorded = ctx.get("workingDirectory")?.get(this.session) ?? this.session.header.cwd;
    return resolve(recorded ?? ctx.get("sandboxPolicy")?.workspaceRoot ?? ".");
  }
}

async function directoriesTo(path: string, cwd: string, { project, disk, signal }: Search): Promise<string[]> {
  try {
    return descendantDirsBetween(project.root, await disk.absolute(path, cwd, signal));
  } catch {
    signal.throwIfAborted();
    // The way to the file was broken after the tool had used it, so there is nothing to be found along it.
    return [];
  }
}
