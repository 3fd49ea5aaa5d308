import type { Actor } from "@plenvaro/contracts";
import { ok } from "../../gateway/envelopes.ts";
import { READ_OWN_CARDS, refuseRuntimeToken } from "../../gateway/guards.ts";
import { resolveActor } from "../../gateway/request-context.ts";
import { route, type Route } from "../../gateway/route.ts";

/** How the AI's drafts compare with the replies that people sent. The averages go from 0 to 5. */
export interface ShadowQaReport {
  total: number;
  verdicts: Record<string, number>;
  /** From 0 to 1. */
  adoptable_rate: number;
  averages: { factual: number; commitment: number; completeness: number; tone: number } | null;
  by_intent: {
    intent_category: string;
    total: number;
    adoptable: number;
    minor_gap: number;
    not_adoptable: number;
    avg_factual: number;
    avg_commitment: number;
    avg_completeness: number;
    avg_tone: number;
  }[];
  /** What people did with the positions' cards. */
  adoption: { decided: number; accepted: number; edited: number; rejected: number; first_draft_rate: number };
}

export interface ShadowQaRunResult {
  at: string;
  graded: number;
  /** Pairs that wait for the next round. */
  remaining: number;
  /** New cards that a person has to confirm. */
  learned: number;
  /** Why the round ended early. */
  problem?: string;
}

export interface ShadowQaStatus {
  report: ShadowQaReport;
  /** The latest. */
  recent: { id: string; verdict: string; intent_category: string; reasoning_zh: string; at: string }[];
  last_run?: ShadowQaRunResult;
  model_ready: boolean;
  /** Whether a mailbox is only watched. */
  shadow_mailbox: boolean;
}

export interface ShadowQaPort {
  status(): Promise<ShadowQaStatus>;
  run(actor: Actor): Promise<ShadowQaRunResult>;
}

export function shadowQaRoutes(portOf: (actor: Actor) => Promise<ShadowQaPort>): Route[] {
  const shared = { tag: "role", auth: "bearer", assignment: true, authz: READ_OWN_CARDS } as const;
  return [
    route(
      {
        ...shared,
        method: "get",
        path: "/v1/shadow-qa",
        operationId: "getShadowQa",
        summary: "AI 拟的回信和同事真实发出的回信比得怎么样",
        returns: "ShadowQaStatus",
      },
      async (context, deps) => ok(context, await (await portOf(resolveActor(context, deps))).status()),
    ),
    route(
      {
        ...shared,
        method: "post",
        path: "/v1/shadow-qa/run",
        operationId: "runShadowQa",
        summary: "现在比对一轮新的回信，没比过的才比；差在哪会变成待确认的知识",
        returns: "ShadowQaRunResult",
      },
      async (context, deps) => {
        refuseRuntimeToken(context);
        const actor = resolveActor(context, deps);
        return ok(context, await (await portOf(actor)).run(actor));
      },
    ),
  ];
}
