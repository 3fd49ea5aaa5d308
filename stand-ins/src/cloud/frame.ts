import { type Context, Hono } from "hono";
import type { ContentfulStatusCode } from "hono/utils/http-status";
import type { WebSocket } from "ws";
import type { ZodType } from "zod";
import { CloudAccountsStandIn, type CloudPrincipal } from "./accounts/accounts.ts";

/** A failure as the cloud answers it. */
export class Refusal extends Error {
  readonly status: ContentfulStatusCode;
  readonly code: string;
  readonly details: Record<string, unknown> | undefined;

  constructor(status: ContentfulStatusCode, code: string, message: string, details?: Record<string, unknown>) {
    super(message);
    this.status = status;
    this.code = code;
    this.details = details;
  }
}

/** Throws a `Refusal`, or gives what takes the socket once it is open. */
export type SocketDoor = (url: URL, workspace_id: string) => (socket: WebSocket) => void;

/** What all services of the stand-in share: one table of routes, the accounts, and a record of the requests. */
export class CloudFrame {
  readonly app = new Hono();
  /** By path. Each needs a link token. */
  readonly socketDoors = new Map<string, SocketDoor>();
  /** "METHOD /path?query", oldest first. */
  readonly requests: string[] = [];
  /** Requests whose line matches are answered with 503. */
  outage: RegExp | undefined;
  /** Requests whose line matches are carried out, but the connection breaks before the answer. */
  hangUp: RegExp | undefined;
  /** Requests whose line matches are carried out, but never answered. */
  silence: RegExp | undefined;
  /** Requests whose line matches are carried out, but a gateway on the way has given up by then. */
  gatewayTimeout: RegExp | undefined;
  /** A test sets it to its server's clock. */
  now = (): string => new Date().toISOString();
  readonly accounts = new CloudAccountsStandIn(() => this.now());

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
      if (!(error instanceof Refusal)) return c.json({ code: "internal", message: error.message }, 500);
      const { status, code, message, details } = error;
      return c.json({ code, message, ...(details && { details }) }, status);
    });
  }

  /** A new link token for the workspace, of the account that it is linked to or of one of its own. */
  link(workspace_id: string, scopes?: readonly string[]): string {
    const { accounts } = this;
    const linked = accounts.activeLinkOfWorkspace(workspace_id);
    const own = accounts.ensureAccount(`${workspace_id}@example.com`);
    const { cloud_org_id = own.org_id, created_by = own.account_id } = linked ?? {};
    return accounts.issue({ workspace_id, cloud_org_id, created_by, ...(scopes && { scopes }) }).token;
  }

  /** Whose link token an `authorization` header carries. */
  principalOfBearer(authorization: string | undefined): CloudPrincipal {
    const principal = this.accounts.verify(bearerOf(authorization));
    if (!principal) throw new Refusal(401, "unauthenticated", "令牌无效");
    return principal;
  }

  /** The caller, whose token has to be good for `scope`. A `:workspace_id` in the path has to be the token's. */
  principalOf(c: Context, scope = "workspace"): CloudPrincipal {
    const principal = this.principalOfBearer(c.req.header("authorization"));
    if ((c.req.param("workspace_id") ?? principal.workspace_id) !== principal.workspace_id) {
      throw new Refusal(403, "forbidden", "令牌不属于这个工作区");
    }
    if (!principal.scopes.includes(scope)) {
      throw new Refusal(403, "forbidden", "这条关联没有这项权限", { required_scope: scope });
    }
    return principal;
  }

  workspaceOf(c: Context): string {
    return this.principalOf(c).workspace_id;
  }
}

export function bearerOf(authorization: string | undefined): string | undefined {
  return /^Bearer (\S+)$/.exec(authorization ?? "")?.[1];
}

export async function jsonBodyOf<Body>(c: Context, schema: ZodType<Body>): Promise<Body> {
  if (c.req.header("content-type")?.split(";")[0] !== "application/json") {
    throw new Refusal(415, "invalid_input", "请求体必须是 JSON");
  }
  const body = schema.safeParse(await c.req.json().catch(() => undefined));
  if (!body.success) throw new Refusal(400, "invalid_input", body.error.message);
  return body.data;
}
