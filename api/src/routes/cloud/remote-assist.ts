/*
 * Lets a user start, watch and end a remote assistance session, link a recorded replay to it and
 * read its audit trail. One port object serves all callers, so each call hands it the caller.
 * Starting, linking and auditing list the brand-owner guard, ending lists only the guard against
 * runtime tokens, and viewing lists none. The calls that change something answer with the
 * resulting `AssistView`, so a client needs no second request.
 */
import type { Actor } from "@plenvaro/contracts";
import { z } from "zod";
import { refuseRuntimeToken, requireBrandOwner } from "../../gateway/guards.ts";
import { body } from "../../gateway/request-body.ts";
import type { Route } from "../../gateway/route.ts";
import { cloudRoute } from "./cloud-route.ts";

/**
 * Leaving out `minutes` gives 30. The default covers only a missing value: null, 4, 121 and 7.5
 * are all refused.
 */
const OpenBody = z.object({ minutes: z.int().min(5).max(120).default(30) });
const ReplayBody = z.object({ replay_session_id: z.string().min(1).max(200) });
/**
 * The limit passed for each audit request. The caller can't choose it, so entries older than the
 * newest 500 aren't reachable through this route.
 */
const AUDIT_PAGE = 500;

/**
 * `state` is the discriminant. A session id and an expiry exist only in the three live states, and
 * `last_ended` only in "none", where it may still be undefined.
 */
export type AssistView =
  | { state: "none"; last_ended: { at: string; reason: string } | undefined }
  | {
      state: "connecting" | "waiting" | "active";
      session_id: string;
      /**
       * May be undefined in any live state as far as the type goes, "active" included, so check it
       * before showing a name.
       */
      helper_name: string | undefined;
      expires_at: string;
    };

export interface AssistAuditEntry {
  at: string;
  session_id: string;
  workspace_id: string;
  type: string;
  detail: string;
  actor: "user" | "helper" | "system";
}

/**
 * `view` and `audit` answer synchronously and the others return promises. The handlers pass either
 * kind straight on.
 */
export interface RemoteAssistPort {
  view(caller: Actor): AssistView;
  open(caller: Actor, minutes: number): Promise<AssistView>;
  end(caller: Actor): Promise<AssistView>;
  reportReplay(caller: Actor, replay_session_id: string): Promise<AssistView>;
  /** Newest first. */
  audit(caller: Actor, limit: number): AssistAuditEntry[];
}

const path = "/v1/remote-assist";
/**
 * Holds no `method`, because it is spread into both post and delete declarations and each of them
 * names its own.
 */
const OF_USER = { humanOnly: "远程协助只能由用户本人开始和结束", returns: "AssistView" };

/** Only an owner lets a support person in. Anybody in the brand sees that one is there, and may send them away. */
export function remoteAssistRoutes(port: RemoteAssistPort): Route[] {
  return [
    cloudRoute(
      { method: "get", path, operationId: "getRemoteAssist", summary: "远程协助的状态", returns: "AssistView" },
      [],
      (caller) => port.view(caller),
    ),
    cloudRoute(
      {
        ...OF_USER,
        method: "post",
        path,
        operationId: "openRemoteAssist",
        summary: "开始一次远程协助",
        body: OpenBody,
      },
      [requireBrandOwner],
      async (caller, context) => port.open(caller, (await body(context, OpenBody)).minutes),
    ),
    cloudRoute(
      { ...OF_USER, method: "delete", path, operationId: "endRemoteAssist", summary: "结束远程协助" },
      [refuseRuntimeToken],
      (caller) => port.end(caller),
    ),
    cloudRoute(
      {
        ...OF_USER,
        method: "post",
        path: `${path}/replay`,
        operationId: "reportAssistReplay",
        summary: "把工作台录下的回放关联到这次协助",
        body: ReplayBody,
      },
      [requireBrandOwner],
      async (caller, context) => port.reportReplay(caller, (await body(context, ReplayBody)).replay_session_id),
    ),
    cloudRoute(
      {
        method: "get",
        path: `${path}/audit`,
        operationId: "listAssistAudit",
        summary: "远程协助里发生过什么，新的在前",
        returns: "AssistAuditEntry[]",
      },
      [requireBrandOwner],
      (caller) => port.audit(caller, AUDIT_PAGE),
    ),
  ];
}
