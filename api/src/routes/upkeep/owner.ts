/*
 * Holds two far-reaching owner actions: re-encrypting the stored secrets under a new key, and
 * erasing one person's data from a brand. Rotation concerns the whole server and goes through
 * forServerOwner. Erasure concerns one brand, so its handler makes the brand owner check itself,
 * then resolves the actor and wraps the result.
 */
import type { Actor } from "@plenvaro/contracts";
import { z } from "zod";
import { ApiError } from "../../gateway/api-error.ts";
import { ok } from "../../gateway/envelopes.ts";
import { requireBrandOwner } from "../../gateway/guards.ts";
import { body } from "../../gateway/request-body.ts";
import { resolveActor } from "../../gateway/request-context.ts";
import { route, type Route } from "../../gateway/route.ts";
import { idText } from "../org/org-requests.ts";
import { forServerOwner } from "./server-owner-routes.ts";

const RotateBody = z.object({ new_key: z.string().max(200) });
/**
 * `record` is one object, so a collection can't come without its id or the other way round. One
 * request names at most 500 meetings.
 */
const EraseBody = z.object({
  subject: idText,
  record: z.object({ collection: idText, id: idText }).optional(),
  meetings: z.array(idText).max(500).optional(),
});

export interface RotationPort {
  hasKey(): boolean;
  /** `rotated` counts the credentials. */
  rotate(by: Actor, new_key: string): { rotated: number; at: string };
}

export type EraseInput = z.infer<typeof EraseBody>;

/**
 * `erased` exists only on a step that is done, so narrow on `status` before reading it.
 */
export type EraseStep = { store: string } & ({ status: "done"; erased: number } | { status: "failed" });

export interface EraseResult {
  subject: string;
  /**
   * A partial erasure is still answered through `ok`, so the caller must look here, and at the
   * steps, to learn that something is left.
   */
  status: "done" | "partial";
  at: string;
  steps: EraseStep[];
}

export function rotationRoutes(port: RotationPort): Route[] {
  return [
    forServerOwner(
      {
        method: "post",
        path: "/v1/secrets/rotate",
        operationId: "rotateSecretsKey",
        summary: "用新密钥重新加密所有凭据和记录",
        tag: "connections",
        humanOnly: "密钥只能由主人自己换",
        body: RotateBody,
        returns: "{ rotated, at }",
      },
      async (context, actor) => {
        // The key is checked before the body is read, so a server without one gives that reason
        // even when the body is malformed too.
        if (port.hasKey()) return port.rotate(actor, (await body(context, RotateBody)).new_key);
        throw new ApiError("invalid_input", "这台机器没有秘密库密钥（PLENVARO_SECRETS_KEY 未设置），没有可轮换的东西");
      },
    ),
  ];
}

export function erasureRoutes(erase: (by: Actor, input: EraseInput) => Promise<EraseResult>): Route[] {
  return [
    route(
      {
        method: "post",
        path: "/v1/privacy/erase",
        operationId: "erasePrivacySubject",
        summary: "把一个人的数据从这个品牌里永久删掉",
        tag: "kernel",
        auth: "bearer",
        assignment: true,
        humanOnly: "删掉的数据找不回来，只能由所有者自己做",
        body: EraseBody,
        returns: '{ subject, status: "done" | "partial", at, steps }',
      },
      async (context, deps) => {
        requireBrandOwner(context, deps);
        return ok(context, await erase(resolveActor(context, deps), await body(context, EraseBody)));
      },
    ),
  ];
}
