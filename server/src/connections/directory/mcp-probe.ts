/*
 * Connects to an MCP server once, lists its tools and turns a failure on the way into a text for
 * the person. The transport is either a child process or HTTP, and the HTTP requests go through a
 * wrapper that refuses redirects. A refusal travels as an error message with a fixed prefix, by
 * which the text function recognises it again. Connecting and listing each have their own time
 * limit.
 */
import type { Transport } from "@modelcontextprotocol/sdk/shared/transport.js";
import { childEnv } from "@quorvane-ai/kiv-subprocess";
import { messageOf } from "@quorvane-ai/kiv-error";
import { waitFor } from "@quorvane-ai/kiv-util-values";

export interface McpProbeInput {
  /** "stdio": a command on this machine. Else Streamable HTTP. */
  transport: "stdio" | "http";
  command?: string | undefined;
  args?: readonly string[] | undefined;
  url?: string | undefined;
  headers?: Readonly<Record<string, string>> | undefined;
  /** For the requests to `url`. */
  fetchImpl?: typeof fetch | undefined;
}

export interface McpProbeResult {
  ok: boolean;
  tools: { name: string; description?: string }[];
  /** Why it failed, for the person. */
  detail?: string;
}

const MCP_PROBE_TIMEOUT_MS = 15_000;
const REFUSED_REDIRECT = "redirect refused: ";

/** Tries an MCP server before anybody relies on it. It never fails. */
export async function probeMcpServer(input: McpProbeInput): Promise<McpProbeResult> {
  const { Client } = await import("@modelcontextprotocol/sdk/client/index.js");
  const client = new Client({ name: "plenvaro", version: "1" }, { capabilities: {} });
  try {
    await inTime("连接超时", client.connect(await transportOf(input)));
    const { tools } = await inTime("列工具超时", client.listTools());
    return {
      ok: true,
      tools: tools.map(({ name, description }) => ({ name, ...(description && { description }) })),
    };
  } catch (error) {
    return { ok: false, tools: [], detail: mcpProbeErrorText(messageOf(error)) };
  } finally {
    // It has answered by now, or never will.
    await client.close().catch(() => undefined);
  }
}

export function mcpProbeErrorText(message: string): string {
  // Searches anywhere in the message, since other words may have been put before the prefix on the
  // way.
  const at = message.indexOf(REFUSED_REDIRECT);
  if (at < 0) return message;
  const address = message.slice(at + REFUSED_REDIRECT.length).trim();
  if (address === "") return "这个地址会跳到别的网站，Plenvaro不跟着跳。请直接填跳转后的地址。";
  // Matches the marker that `withoutRedirects` writes in place of an address, so the two have to
  // change together.
  if (address.startsWith("https→http")) {
    return "这个地址会从 https 跳到不加密的 http，Plenvaro不跟着跳。请改填 https 的地址。";
  }
  return `这个地址会跳到另一个网站（${URL.parse(address)?.host ?? address}），为了不把请求头里的密钥带过去，Plenvaro不跟着跳。请直接填跳转后的地址。`;
}

async function transportOf({ transport, command = "", args = [], url = "", ...http }: McpProbeInput) {
  if (transport === "stdio") {
    const { StdioClientTransport } = await import("@modelcontextprotocol/sdk/client/stdio.js");
    // Passes on only variables that have a value: an unset or empty one is left out.
    const env = Object.fromEntries(
      Object.entries(childEnv()).flatMap(([name, value]) => (value ? [[name, value]] : [])),
    );
    // What it prints as errors may hold its own secrets.
    return new StdioClientTransport({ command, args: [...args], env, stderr: "ignore" });
  }
  const { StreamableHTTPClientTransport } = await import("@modelcontextprotocol/sdk/client/streamableHttp.js");
  const { headers = {}, fetchImpl = fetch } = http;
  return new StreamableHTTPClientTransport(new URL(url), {
    requestInit: { headers: { ...headers } },
    fetch: (target, init) => withoutRedirects(fetchImpl, target, init),
  }) as Transport;
}

async function withoutRedirects(fetchImpl: typeof fetch, target: string | URL, init?: RequestInit): Promise<Response> {
  // `manual` hands back the redirect itself. By default fetch would follow it, and custom headers
  // could go along to the other host.
  const answer = await fetchImpl(target, { ...init, redirect: "manual" });
  if (answer.status < 300 || answer.status >= 400) return answer;
  // The body is never read, and cancelling it lets go of the connection.
  await answer.body?.cancel();
  const location = URL.parse(answer.headers.get("location") ?? "", String(target));
  const isDowngrade = new URL(target).protocol === "https:" && location?.protocol === "http:";
  throw new Error(REFUSED_REDIRECT + (isDowngrade ? "https→http" : (location?.href ?? "")));
}

async function inTime<Result>(what: string, step: Promise<Result>): Promise<Result> {
  // The clock starts anew for each step, so a probe may wait 15 seconds to connect and 15 more for
  // the tools.
  const signal = AbortSignal.timeout(MCP_PROBE_TIMEOUT_MS);
  try {
    return await waitFor(step, signal);
  } catch (error) {
    // A step that failed before the limit keeps its own error. Only a passed limit gets the text
    // that names the step and the 15 seconds.
    if (!signal.aborted) throw error;
    throw new Error(`${what}（超过 ${MCP_PROBE_TIMEOUT_MS / 1000} 秒）`, { cause: error });
  }
}
