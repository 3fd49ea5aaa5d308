import type { Session } from "@quorvane-ai/kiv-session";
import type { ProjectionHandle } from "@quorvane-ai/kiv-session-projection";
import type {} from "@quorvane-ai/kiv-tools";
import { type Resolved, Schema } from "@quorvane-ai/plaxen";
import { type Context, Service } from "@quorvane-ai/trellon";
import { type ApprovalState, approvalStateDefinition } from "./approval-state.ts";

declare module "@quorvane-ai/trellon" {
  interface Context {
    approval: ApprovalService;
  }
}

/** "ask" lets requests through to whoever can answer; "never" refuses them, and nobody is asked. */
export const APPROVAL_POLICIES = ["ask", "never"] as const;

export type ApprovalPolicy = (typeof APPROVAL_POLICIES)[number];

/** Decides for each session whether people may be asked to approve something. */
export class ApprovalService extends Service {
  static readonly inject = ["sessionProjections"];
  static readonly Config = Schema.object({
    policy: Schema.union(APPROVAL_POLICIES)
      .default("ask")
      .description("For sessions that have no policy of their own: ask a person, or refuse without asking."),
  }).default({});

  readonly config: Resolved<typeof ApprovalService.Config>;
  /** There from the activation on. */
  declare private states: ProjectionHandle<ApprovalState>;

  constructor(ctx: Context, config: Resolved<typeof ApprovalService.Config>) {
    super(ctx, "approval");
    this.config = config;
    // Before the handlers that ask people. A policy that isn't known here refuses as well.
    ctx.on(
      "approval/request",
      async ({ agent }, next) => (this.policyOf(agent?.session) === "ask" ? next() : "rejected"),
      { prepend: true },
    );
  }

  override async [Service.init](): Promise<void> {
    this.states = await this.ctx.sessionProjections.register(approvalStateDefinition);
  }

  policyOf(session?: Session): string {
    return (session && this.states.stateOf(session).policy) ?? this.config.policy;
  }

  setPolicy(session: Session, policy: ApprovalPolicy): void {
    if (this.states.stateOf(session).policy !== policy) session.append("approval/policy", { policy });
  }
}
