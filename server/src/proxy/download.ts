import type { IncomingMessage } from "node:http";
import type { TLSSocket } from "node:tls";
import { DialError, dialTls, get } from "./dial.ts";
import { proxyCandidates, type ProxySources } from "./system-proxy.ts";

const MOST_REDIRECTS = 5;
const REDIRECTS: ReadonlySet<number> = new Set([301, 302, 303, 307, 308]);
const WAY_NAMES = { env: "环境变量里的代理", system: "系统代理", direct: "直连" };

/**
 * The body of a file that the release names, such as a pinned tool. It is not for addresses from outside: nothing here
 * keeps it from the private network.
 */
export async function openDownload(
  address: string,
  sources: ProxySources,
  signal: AbortSignal,
): Promise<IncomingMessage> {
  let url = new URL(address);
  for (let hop = 0; hop <= MOST_REDIRECTS; hop++) {
    if (url.protocol !== "https:" || url.port !== "")
      throw new DialError(`只从 443 端口的 https 地址下载：${url.origin}`);
    const response = await get(await dialAnyWay(url.hostname, sources, signal), url, {}, signal);
    const { statusCode = 0, headers } = response;
    if (statusCode === 200) return response;
    response.destroy();
    if (!REDIRECTS.has(statusCode) || !headers.location) throw new DialError(`${url.host} 回了 HTTP ${statusCode}`);
    url = new URL(headers.location, url);
  }
  throw new DialError("下载地址跳转太多次");
}

/** Proxies first: where one is set, a direct attempt often hangs until it times out. */
async function dialAnyWay(host: string, sources: ProxySources, signal: AbortSignal): Promise<TLSSocket> {
  const failures: string[] = [];
  for (const via of [...(await proxyCandidates(host, sources)), undefined]) {
    try {
      return await dialTls(host, { via, signal });
    } catch (error) {
      if (!(error instanceof DialError)) throw error;
      failures.push(`${WAY_NAMES[via?.from ?? "direct"]}：${error.message}`);
    }
  }
  throw new DialError(`连不上 ${host}（${failures.join("；")}）`);
}
