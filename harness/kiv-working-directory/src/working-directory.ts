import { type Agent, agentCarrier, createNotice } from "@quorvane-ai/kiv-agent";
import type { FileSystem } from "@quorvane-ai/kiv-fs";
import { errorChain } from "@quorvane-ai/kiv-llm";
import type {} from "@quorvane-ai/kiv-sandbox-policy";
import type { Session } from "@quorvane-ai/kiv-session";
import type { ProjectionHandle } from "@quorvane-ai/kiv-session-projection";
import { waitFor } from "@quorvane-ai/kiv-util-values";
import { type Context, Service } from "@quorvane-ai/trellon";
import { type RecordedDirectory, recordedDirectoryProjection } from "./recorded-directory.ts";
import { directoryNotFound, WorkingDirectoryError } from "./working-directory-error.ts";

export interface WorkingDirectoryAccess {
  readonly agent: Agent;
  /** As it was asked for. */
  readonly path: string;
  readonly signal: AbortSignal;
}

declare module "@quorvane-ai/trellon" {
  interface Context {
    workingDirectory: WorkingDirectoryService;
  }
  interface Events {
    /**
     * Stands before every change that an agent asks for. A listener refuses by failing. One that answers without `next`
     * leaves the agent where it is, and its answer is what the caller gets. It can't wait for `set` or `ensure` of the
     * same session: their turn comes after this one.
     */
    "working-directory/access"(access: WorkingDirectoryAccess, next: () => Promise<string>): Promise<string>;
  }
}

/** Where the work of each session starts. What runs already stays where it is, and nobody gets more rights. */
export class WorkingDirectoryService extends Service {
  static readonly inject = ["fs", "sessionProjections"];

  /** Where the service itself stands, whoever calls it. */
  private readonly home: Context;
  private readonly lifetime = new AbortController();
  /** The last operation of each session. It never fails. */
  private readonly tails = new WeakMap<Session, Promise<void>>();
  /** There from the activation on. */
  declare private directories: ProjectionHandle<RecordedDirectory>;

  constructor(ctx: Context) {
    super(ctx, "workingDirectory");
    this.home = ctx;
    ctx.effect(() => () => this.lifetime.abort(), "workingDirectory.lifetime()");
  }

  override async [Service.init](): Promise<void> {
    this.directories = await this.home.sessionProjections.register(recordedDirectoryProjection);
  }

  /** As the session's log has it, whether or not it is still there. */
  get(session: Session): string | undefined {
    return this.directories.stateOf(session).cwd ?? undefined;
  }

  /** The directory for work that starts now. An agent whose directory is gone moves to one that is there, and is told. */
  ensure(agent: Agent, signal?: AbortSignal): Promise<string> {
    return this.inTurn(agent, signal, async (control) => {
      const current = this.currentOf(agent.session);
      const candidates = new Set([current, agent.session.header.cwd ?? current, this.defaultDirectory()]);
      for (const candidate of candidates) {
        const directory = await this.find(candidate, current, control).catch(() => {
          control.throwIfAborted();
          // One that can't be looked at, for a circle of links or for lack of rights, is of no use either.
          return undefined;
        });
        if (directory === undefined) continue;
        if (candidate !== current) {
          const news = `The working directory ${JSON.stringify(current)} is unavailable. The working directory is now ${JSON.stringify(directory)}.`;
          this.commit(agent, directory, news, control);
        }
        return directory;
      }
      throw directoryNotFound(current);
    });
  }

  /** Moves an agent. A relative path starts where the agent is when its turn has come. */
  set(agent: Agent, path: string, signal?: AbortSignal): Promise<string> {
    return this.inTurn(agent, signal, (control) => {
      const change = async (): Promise<string> => {
        if (path === "") {
          throw new WorkingDirectoryError("working-directory: cd must not be empty", "WORKING_DIRECTORY_INVALID");
        }
        const current = this.currentOf(agent.session);
        const directory = await this.directory(path, current, control);
        const news = `The working directory changed from ${JSON.stringify(current)} to ${JSON.stringify(directory)}.`;
        this.commit(agent, directory, news, control);
        return directory;
      };
      const access: WorkingDirectoryAccess = { agent, path, signal: control };
      return this.home.waterfall(agentCarrier(agent), "working-directory/access", access, change);
    });
  }

  /** The path under which processes find a directory. Fails when there is none. */
  async directory(
    path: string,
    base: string,
    signal: AbortSignal,
    notFound: () => Error = () => directoryNotFound(path),
  ): Promise<string> {
    const directory = await this.find(path, base, signal);
    if (directory === undefined) throw notFound();
    return directory;
  }

  private async find(path: string, base: string, signal: AbortSignal): Promise<string | undefined> {
    const fs: FileSystem = this.home.fs;
    try {
      const target = await fs.resolve(path, { cwd: base, signal });
      const entry = await fs.stat(target, signal);
      signal.throwIfAborted();
      return entry?.type === "directory" ? fs.processPath(target) : undefined;
    } catch (error) {
      // The caller knows its own reason, and not the file system's word for it.
      signal.throwIfAborted();
      throw error;
    }
  }

  /** Nothing else happens to the session between the change and the notice of it. */
  private commit(agent: Agent, directory: string, news: string, signal: AbortSignal): void {
    signal.throwIfAborted();
    agent.ctx.fiber.assertActive();
    if (this.currentOf(agent.session) === directory) return;
    agent.session.append("working-directory/change", { cwd: directory });
    try {
      agent.inject(createNotice("working-directory", news));
    } catch (error) {
      // The change is on record, and the next request is built from that.
      const change = `working-directory: committed ${JSON.stringify(directory)}`;
      this.home.logger.warn("%s", `${change}, but could not queue its notice: ${errorChain(error)}`);
    }
  }

  /** Runs the operations of one session one after another. */
  private inTurn<Result>(
    agent: Agent,
    signal: AbortSignal | undefined,
    operation: (control: AbortSignal) => Promise<Result>,
  ): Promise<Result> {
    const control = AbortSignal.any([this.lifetime.signal, ...(signal ? [signal] : [])]);
    const previous = this.tails.get(agent.session) ?? Promise.resolve();
    const run = waitFor(previous, control).then(() => {
      control.throwIfAborted();
      agent.ctx.fiber.assertActive();
      return operation(control);
    });
    // Who gives up waiting leaves early, but those behind still wait for the one before.
    // The outcomes are dropped, or each would hold all those before it.
    this.tails.set(
      agent.session,
      Promise.allSettled([previous, run]).then(() => {}),
    );
    return run;
  }

  private currentOf(session: Session): string {
    return this.get(session) ?? this.defaultDirectory();
  }

  /** Where sessions work that were made without a directory. */
  private defaultDirectory(): string {
    return this.home.get("sandboxPolicy")?.workspaceRoot ?? process.cwd();
  }
}
