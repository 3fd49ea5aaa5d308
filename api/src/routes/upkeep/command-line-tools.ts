import type { Route, RouteDeclaration } from "../../gateway/route.ts";
import { forServerOwner } from "./server-owner-routes.ts";

export interface CliToolView {
  id: string;
  name: string;
  installed: boolean;
  version?: string;
  /** "app": the copy that this server installed. "system": the one on the server's PATH. */
  source?: "app" | "system";
  /** Whether the tool has a login of its own. */
  can_login: boolean;
  /** When somebody last signed in. */
  logged_in_at?: string;
  /** The last one since the server started. */
  job?: CliJobView;
}

export interface CliJobView {
  action: "install" | "login";
  phase: "preparing" | "installing" | "waiting" | "done" | "failed" | "cancelled";
  started_at: string;
  finished_at?: string;
  /** What is run, for people to read. */
  command: string;
  log: string[];
  /** During a login: what to open, and the code to compare there. */
  url?: string;
  user_code?: string;
  /** Why it failed: "network", "denied", "expired", "permission", "failed" and the like. */
  code?: string;
  detail?: string;
}

export interface CliToolsPort {
  list(): Promise<CliToolView[]>;
  install(id: string): Promise<CliToolView>;
  login(id: string): Promise<CliToolView>;
  cancel(id: string): Promise<CliToolView>;
  logout(id: string): Promise<CliToolView>;
}

const path = "/v1/command-line-tools";
const shared = { tag: "connections" };
const humanOnly = "命令行工具装在整台机器上，只有主人自己能管";

export function commandLineToolRoutes(port: CliToolsPort): Route[] {
  const change = (
    declaration: Pick<RouteDeclaration, "method" | "path" | "operationId" | "summary">,
    act: (id: string) => Promise<CliToolView>,
  ): Route =>
    forServerOwner({ ...shared, ...declaration, humanOnly, returns: "CliToolView" }, (context) =>
      act(context.req.param("id") ?? ""),
    );
  return [
    forServerOwner(
      {
        ...shared,
        method: "get",
        path,
        operationId: "listCommandLineTools",
        summary: "各平台的官方命令行工具：装了没有、登录了没有",
        returns: "CliToolView[]",
      },
      () => port.list(),
    ),
    change(
      {
        method: "post",
        path: `${path}/:id/install`,
        operationId: "installCommandLineTool",
        summary: "在后台装一份只给这台服务器用的",
      },
      (id) => port.install(id),
    ),
    change(
      {
        method: "post",
        path: `${path}/:id/login`,
        operationId: "loginCommandLineTool",
        summary: "在后台登录；要打开的链接和要核对的码在任务里",
      },
      (id) => port.login(id),
    ),
    change(
      {
        method: "post",
        path: `${path}/:id/cancel`,
        operationId: "cancelCommandLineToolJob",
        summary: "停下正在进行的安装或登录",
      },
      (id) => port.cancel(id),
    ),
    change(
      {
        method: "delete",
        path: `${path}/:id/login`,
        operationId: "logoutCommandLineTool",
        summary: "退出登录：删掉这台服务器替它存的登录",
      },
      (id) => port.logout(id),
    ),
  ];
}
