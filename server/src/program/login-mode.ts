import type { Environment, LoginMode } from "../assembly/server.ts";
import { StartError } from "./start-error.ts";

const LOOPBACK_HOSTS = ["127.0.0.1", "::1"];
const WILDCARD_HOSTS = ["0.0.0.0", "::"];

/** Who can reach the server at all: this computer, or everybody. Anything in between is a firewall's job. */
export function bindHost(env: Environment): string {
  const host = env.PLENVARO_BIND_HOST?.trim() || "127.0.0.1";
  if (LOOPBACK_HOSTS.includes(host) || WILDCARD_HOSTS.includes(host)) return host;
  throw new StartError(
    "bad_setting",
    `PLENVARO_BIND_HOST 只接受 127.0.0.1 / ::1 / 0.0.0.0 / ::（拿到的是 ${host}）。要限制谁能连，用 compose 的端口绑定或 NAS 防火墙，不要在这里写内网地址。`,
  );
}

export function isLoopbackHost(host: string): boolean {
  return LOOPBACK_HOSTS.includes(host);
}

/** No value gives "local" on a host that others can reach. */
export function loginModeOf(env: Environment, host: string): LoginMode {
  const wanted = env.PLENVARO_LOGIN_MODE?.trim().toLowerCase() || "auto";
  if (wanted === "shared") return "shared";
  if (wanted === "auto") return LOOPBACK_HOSTS.includes(host) ? "local" : "shared";
  throw new StartError(
    "bad_setting",
    `PLENVARO_LOGIN_MODE 只接受 shared 或 auto（拿到的是 ${wanted}）。服务只听本机时自动是本机档；没有把局域网档放宽回本机档的开关。`,
  );
}
