import { randomBytes } from "node:crypto";
import { type Context, Hono } from "hono";
import type { ContentfulStatusCode } from "hono/utils/http-status";
import type { WebSocket } from "ws";
import type { ZodType } from "zod";

/** A failure as the cloud answers it. */
export class Refusal extends Error {
  readonly status: ContentfulStatusCode;
  readonly code: string;

  constructor(status: ContentfulStatusCode, code: string, message: string) {
    super(message);
    this.status = status;
    this.code = code;
  }
}

/** Throws a `Refusal`, or gives what takes the socket once it is open. */
export type SocketDoor = (url: URL, workspace_id: string) => (socket: WebSocket) => void;

/** What all services of the stand-in share: one table of routes, the link tokens, and a record of the requests. */
export class CloudFrame {
  readonly app = new Hono();
  /** By path. Each needs a link token. */
  readonly socketDoors = new Map<string, SocketDoor>();
  /** "METHOD /path?query", oldest first. */
  readonly requests: string[] = [];
  /** Requests whose line matches are answered with 503. */
  outage: RegExp | undefined;
  /** A test sets it to its server's clock. */
  now = (): string => new Date().toISOString();
  private readonly workspacesByToken = new Map<string, string>();

  constructor() {
    this.app.use(async (c, next) => {
      const { pathname, search } = new URL(c.req.url);
      const line = `${c.req.method} ${pathname}${search}`;
      this.requests.push(line);
      if (this.outage?.test(line)) throw new Refusal(503, "unavailable", "云端暂时不可用");
      await next();
    });
    this.app.notFound((c) => c.json({ code: "not_found", message: "没有这个地址" }, 404));
    this.app.onError((error, c) => {
      const { status, code } = error instanceof Refusal ? error : { status: 500 as const, code: "internal" };
      return c.json({ code, message: error.message }, status);
    });
  }

  /** A new link token for the workspace. */
  link(workspace_id: string): string {
    const token = `cl_${randomBytes(18).toString("base64url")}`;
    this.workspacesByToken.set(token, workspace_id);
    return token;
  }

  /** The workspace whose link token an `authorization` header carries. */
  workspaceOfBearer(authorization: string | undefined): string {
    const workspace_id = this.workspacesByToken.get(/^Bearer (\S+)$/.exec(authorization ?? "")?.[1] ?? "");
    if (workspace_id === undefined) throw new Refusal(401, "unauthenticated", "令牌无效");
    return workspace_id;
  }

  /** The caller's workspace. A `:workspace_id` in the path has to be that one. */
  workspaceOf(c: Context): string {
    const workspace_id = this.workspaceOfBearer(c.req.header("authorization"));
    if ((c.req.param("workspace_id") ?? workspace_id) !== workspace_id) {
      throw new Refusal(403, "forbidden", "令牌不属于这个工作区");
    }
    return workspace_id;
  }
}

export async function jsonBodyOf<Body>(c: Context, schema: ZodType<Body>): Promise<Body> {
  if (c.req.header("content-type")?.split(";")[0] !== "application/json") {
    throw new Refusal(415, "invalid_input", "请求体必须是 JSON");
  }
  const body = schema.safeParse(await c.req.json().catch(() => undefined));
  if (!body.success) throw new Refusal(400, "invalid_input", body.error.message);
  return body.data;
}
