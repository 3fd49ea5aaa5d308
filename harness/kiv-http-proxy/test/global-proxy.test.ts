/*
 * Checks that an installed policy reroutes requests and rewrites the proxy variables, and that
 * undoing it restores both. A plain HTTP server on this machine plays the proxy; hosts under
 * `.invalid` never resolve, so an answer for one proves that it came through the proxy. `runWith`
 * gives a test a fresh process with its own environment. The other tests change this process and
 * therefore have to undo their installs.
 */
import assert from "node:assert/strict";
import { execFile } from "node:child_process";
import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { after, before, test } from "node:test";
import { promisify } from "node:util";
import { getGlobalDispatcher } from "undici";
import { installGlobalProxy, proxyEnvironmentForChild, proxyRouteFor } from "../src/index.ts";

/** Answers requests for any host, as a proxy does, and tells which one was asked for. */
const proxy = createServer((request, response) => response.end(`proxied ${request.url}`));
/**
 * Filled in before the tests run, since port 0 lets the system pick the port.
 */
let proxyUrl = "";

before(async () => {
  await once(proxy.listen(0, "127.0.0.1"), "listening");
  proxyUrl = `http://127.0.0.1:${(proxy.address() as AddressInfo).port}`;
});
after(() => proxy.close());

async function runWith(env: Record<string, string>): Promise<Record<string, unknown>> {
  const program = join(import.meta.dirname, "proxy-process.ts");
  // `env` replaces the whole environment, so proxy variables of the test runner don't reach the
  // program.
  const { stdout } = await promisify(execFile)(process.execPath, [program, "http://shop.invalid/x"], { env });
  return JSON.parse(stdout) as Record<string, unknown>;
}

test("requests go through the proxy, children learn of it, and everything can be undone", async () => {
  const noProxy = "intern,localhost,127.0.0.1,::1";
  // ALL_PROXY alone serves both schemes, in both spellings, and the loopback names are appended to
  // "intern".
  assert.deepEqual(await runWith({ ALL_PROXY: proxyUrl, no_proxy: "intern" }), {
    answer: "proxied http://shop.invalid/x",
    own: [proxyUrl, proxyUrl, proxyUrl, proxyUrl, noProxy, null],
    child: [proxyUrl, proxyUrl, proxyUrl, proxyUrl, noProxy, "1"],
    cleared: [null, null, null, null, null, null],
    after: "unreachable",
    isRestored: true,
  });
});

test("a child sees a person's own settings as they were made", async () => {
  const { child } = await runWith({ HTTP_PROXY: proxyUrl, https_proxy: "socks5://proxy" });
  const noProxy = "localhost,127.0.0.1,::1";
  // The pair for http keeps its one upper-case spelling. The SOCKS address is passed on untouched,
  // and because of it the runtime flag, last in the list, stays unset.
  assert.deepEqual(child, [null, proxyUrl, "socks5://proxy", null, noProxy, null]);
});

test("without a proxy, everything stays as it was", async () => {
  const dispatcher = getGlobalDispatcher();
  const variables = { ...process.env };
  const undo = await installGlobalProxy({ noProxy: "", source: "none" });
  // The very same dispatcher: with nothing installed before, a policy without a proxy replaces
  // nothing.
  assert.equal(getGlobalDispatcher(), dispatcher);
  assert.deepEqual({ ...process.env }, variables);
  await undo();
});

test("clients with their own connections take the routes of the installed policy", async (t) => {
  // What a refused https_proxy leaves. Read anew, the variables would send https through the other proxy.
  t.after(await installGlobalProxy({ httpProxy: proxyUrl, noProxy: "", source: "env" }));
  assert.deepEqual([proxyRouteFor("http://shop.test"), proxyRouteFor("https://shop.test")], [proxyUrl, undefined]);
});

test("going back to direct connections gives the environment back, and each install is undone by itself", async () => {
  process.env["http_proxy"] = "http://own.test";
  const httpProxy = proxyUrl;
  const undoProxy = await installGlobalProxy({ httpProxy, noProxy: "", source: "env" });
  const undoDirect = await installGlobalProxy({ noProxy: "", source: "none" });
  // The proxy's install still lies underneath, yet the variable shows the value from before it,
  // not the proxy's and not none.
  assert.equal(process.env["http_proxy"], "http://own.test");
  assert.deepEqual(proxyEnvironmentForChild(), {});
  await assert.rejects(fetch("http://shop.invalid/y"));
  // Undone in reverse order: this brings the proxy back, and only the next undo brings back the
  // original value.
  await undoDirect();
  assert.equal(process.env["http_proxy"], proxyUrl);
  assert.equal(await (await fetch("http://shop.invalid/y")).text(), "proxied http://shop.invalid/y");
  await undoProxy();
  assert.equal(process.env["http_proxy"], "http://own.test");
});
