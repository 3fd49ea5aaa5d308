/*
 * Works out, for one operation at a time, which mode applies and which directories may be written
 * to. The mode comes from the call, else from the session's log as read through a projection, else
 * from the configuration. A "workspace-write" answer has its roots checked for having moved, and
 * drops to "read-only" if one has. `setMode` appends an event and keeps no state itself, so a
 * later `resolve` sees the change through the projection. The text for the model is made from
 * `resolve` too, which keeps it in step with what callers get.
 */
import type { Agent } from "@quorvane-ai/kiv-agent";
import type { ScopeKey } from "@quorvane-ai/kiv-scope";
import type { Session } from "@quorvane-ai/kiv-session";
import type { ProjectionHandle } from "@quorvane-ai/kiv-session-projection";
import type {} from "@quorvane-ai/kiv-system-prompt";
import { type Resolved, Schema } from "@quorvane-ai/plaxen";
import { type Context, Service } from "@quorvane-ai/trellon";
import { resolve } from "node:path";
import { additionalRoot } from "./additional-root.ts";
import { RootPlaces } from "./root-places.ts";
import { SANDBOX_MODES, type SandboxMode } from "./sandbox-mode.ts";
import { type SandboxChoice, sandboxModeProjection } from "./sandbox-mode-projection.ts";
import {
  renderPolicyContext,
  resolveAdditionalWritableRoots,
  type SandboxPolicy,
  writableRootsOf,
} from "./sandbox-policy.ts";

declare module "@quorvane-ai/trellon" {
  interface Context {
    sandboxPolicy: SandboxPolicyService;
  }
}

export interface PolicyRequest {
  /** Without one, the policy is that of a session that has chosen nothing. */
  readonly session?: Session | undefined;
  /** A mode that was approved for this one operation, in place of the session's. */
  readonly mode?: SandboxMode | undefined;
}

/** Knows what the operations of each session may change. */
export class SandboxPolicyService extends Service {
  static readonly inject = ["sessionProjections"];
  static readonly Config = Schema.object({
    defaultMode: Schema.union(SANDBOX_MODES)
      .default("workspace-write")
      .description("What sessions may change that have chosen no mode."),
    workspaceRoot: Schema.string().description(
      "The workspace of sessions without a directory of their own; by default the one the harness was started in.",
    ),
    additionalWritableRoots: Schema.array(Schema.string().required())
      .default([])
      .description('Further directories that "workspace-write" lets sessions change.'),
  }).default({});

  readonly defaultMode: SandboxMode;
  readonly workspaceRoot: string;
  private readonly additionalWritableRoots: readonly string[] | undefined;
  private readonly places = new RootPlaces();
  /** There from the activation on. */
  declare private choices: ProjectionHandle<SandboxChoice>;

  constructor(ctx: Context, config: Resolved<typeof SandboxPolicyService.Config>) {
    super(ctx, "sandboxPolicy");
    this.defaultMode = config.defaultMode;
    // A relative path is fixed against the working directory at construction, so a later change of
    // that directory doesn't move the workspace.
    this.workspaceRoot = resolve(config.workspaceRoot ?? ".");
    const requested = resolveAdditionalWritableRoots(config.additionalWritableRoots);
    // The first pass refuses relative entries before `additionalRoot` sees them. The second drops
    // repetitions that appear only afterwards: "/w" and "/w/inner/.." are different texts but
    // become the same directory.
    this.additionalWritableRoots = resolveAdditionalWritableRoots(requested?.map(additionalRoot));
    ctx.inject(["systemPrompt"], (prompt) => {
      prompt.systemPrompt.context({
        name: "sandbox:policy",
        order: 100,
        text: ({ scope }) => renderPolicyContext(this.resolve({ session: sessionOf(scope) })),
        interpolate: false,
      });
    });
  }

  override async [Service.init](): Promise<void> {
    // Until this has finished, asking for a session's own mode throws, because `choices` has no
    // value yet.
    this.choices = await this.ctx.sessionProjections.register(sandboxModeProjection);
  }

  resolve({ session, mode }: PolicyRequest = {}): SandboxPolicy {
    const policy: SandboxPolicy = {
      mode: mode ?? (session && this.overrideOf(session)) ?? this.defaultMode,
      workspaceRoot: session?.header.cwd ?? this.workspaceRoot,
      ...(this.additionalWritableRoots && { additionalWritableRoots: this.additionalWritableRoots }),
    };
    if (policy.mode !== "workspace-write") return policy;
    const moved = writableRootsOf(policy).find((root) => this.places.hasMoved(root));
    if (moved === undefined) return policy;
    this.ctx.logger.warn(
      'sandbox-policy: "%s" leads elsewhere than when it was granted; nothing is writable until it is put back',
      moved,
    );
    // Just this answer is narrowed. The session's choice stays in its log, so the wider mode
    // returns once the directory is back.
    return { ...policy, mode: "read-only" };
  }

  /** The mode that the session has chosen, if it has. */
  overrideOf(session: Session): SandboxMode | undefined {
    return this.choices.stateOf(session).mode ?? undefined;
  }

  setMode(session: Session, mode: SandboxMode): void {
    // Choosing the default mode explicitly still appends when nothing was chosen before, and from
    // then on the session no longer follows `defaultMode`.
    if (this.overrideOf(session) !== mode) session.append("sandbox/mode", { mode });
  }
}

/** An agent is the key of its own scope; other keys have no session. */
function sessionOf(scope: ScopeKey | undefined): Session | undefined {
  return (scope as Partial<Agent> | undefined)?.session;
}
