/*
 * Tries a fixed list of hosts through the ProviderNetwork, all at the same time, and reports which
 * were reached and how long each took.
 */
import type { EgressReport } from "../protocol.ts";
import type { ProviderNetwork } from "../provider-network.ts";

/** One for each way out that people's networks are known to close. */
const HOSTS = [
  "oauth2.googleapis.com",
  "gmail.googleapis.com",
  "admin.shopify.com",
  "graph.facebook.com",
  "open.feishu.cn",
];
const PATIENCE_MS = 7_000;

/** Which providers this machine reaches. */
export async function checkEgress(network: ProviderNetwork): Promise<EgressReport> {
  const hosts = await Promise.all(HOSTS.map((host) => probe(host, network)));
  return { checked_at: new Date().toISOString(), proxy: proxyInUse(), hosts };
}

async function probe(host: string, network: ProviderNetwork): Promise<EgressReport["hosts"][number]> {
  const start = performance.now();
  // No code means that the host was reached. Otherwise the code goes into the report.
  const code = await network.reach(`https://${host}/`, PATIENCE_MS);
  return { host, ok: code === undefined, ms: Math.round(performance.now() - start), ...(code && { code }) };
}

/** Without its login. */
function proxyInUse(): string {
  const { https_proxy, HTTPS_PROXY, http_proxy, HTTP_PROXY } = process.env;
  // The first variable that is set wins, https before http. The origin keeps scheme, host and
  // port, and text that is no URL gives an empty string.
  return URL.parse(https_proxy ?? HTTPS_PROXY ?? http_proxy ?? HTTP_PROXY ?? "")?.origin ?? "";
}
