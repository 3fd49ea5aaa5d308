import { route, type Route } from "../../gateway/route.ts";
import { forServerOwner } from "./server-owner-routes.ts";

export interface ConnectorRuntimeView {
  status: "downloading" | "not_installed" | "stopped" | "starting" | "ready" | "error";
  /** Somebody else runs it, so it can't be installed or removed here. */
  external: boolean;
  version?: string;
  /** What a rollback goes to. */
  previous?: string;
  /** The last installation since the server started. */
  job?: { phase: string; version: string; fetched: number; total: number; code?: string; detail?: string };
  /** What went wrong last. */
  last_error?: string;
}

export interface ConnectorRuntimePort {
  view(): Promise<ConnectorRuntimeView>;
  install(): Promise<ConnectorRuntimeView>;
  cancel(): Promise<ConnectorRuntimeView>;
  rollback(): Promise<ConnectorRuntimeView>;
  remove(): Promise<ConnectorRuntimeView>;
  /** Finishes an authorization whose answer came to this server. Gives the page for the person. */
  callback(search: string): Promise<Response>;
}

const path = "/v1/connector-runtime";
/** Where providers send a browser back to that can't reach the runtime's own computer. */
export const CONNECTOR_CALLBACK_PATH = `${path}/callback`;
const shared = { tag: "connections", returns: "ConnectorRuntimeView" };
const humanOnly = "连接器装在整台机器上，只有主人自己能管";

export function connectorRuntimeRoutes(port: ConnectorRuntimePort): Route[] {
  return [
    forServerOwner(
      {
        ...shared,
        method: "get",
        path,
        operationId: "getConnectorRuntime",
        summary: "连接器装了没有、在不在运行",
      },
      () => port.view(),
    ),
    forServerOwner(
      {
        ...shared,
        humanOnly,
        method: "post",
        path: `${path}/install`,
        operationId: "installConnectorRuntime",
        summary: "在后台装上钉住的版本，装好就启动",
      },
      () => port.install(),
    ),
    forServerOwner(
      {
        ...shared,
        humanOnly,
        method: "post",
        path: `${path}/cancel`,
        operationId: "cancelConnectorRuntimeInstall",
        summary: "停下正在进行的安装",
      },
      () => port.cancel(),
    ),
    forServerOwner(
      {
        ...shared,
        humanOnly,
        method: "post",
        path: `${path}/rollback`,
        operationId: "rollbackConnectorRuntime",
        summary: "换回上一版；再换一次就回到现在这版",
      },
      () => port.rollback(),
    ),
    forServerOwner(
      {
        ...shared,
        humanOnly,
        method: "delete",
        path,
        operationId: "removeConnectorRuntime",
        summary: "停下并删掉连接器；已有的连接留着，重装后还能用",
      },
      () => port.remove(),
    ),
    route(
      {
        method: "get",
        path: CONNECTOR_CALLBACK_PATH,
        operationId: "finishConnectorAuthorization",
        summary: "第三方授权完成后浏览器回到这里；只认这次授权的 state",
        tag: "connections",
        auth: "public",
        returns: "一个网页",
      },
      (context) => port.callback(new URL(context.req.url).search),
    ),
  ];
}
