/*
 * Covers the way from proxy settings to a working connection: reading addresses and bypass lists,
 * choosing candidates from the environment and the system, and dialling with the far certificate
 * checked. The settings tests work on fixed text and a counted fake command. The dialling tests
 * use the far host on loopback, the last of them through tinyproxy where it is installed.
 */
import assert from "node:assert/strict";
import { spawn, spawnSync } from "node:child_process";
import { once } from "node:events";
import { writeFileSync } from "node:fs";
import { connect, createServer, type AddressInfo } from "node:net";
import { join } from "node:path";
import { text } from "node:stream/consumers";
import { test } from "node:test";
import { dialTls, get, type DialOptions } from "../../src/proxy/dial.ts";
import { bypassed, normalizeProxyUrl, proxyFromEnv } from "../../src/proxy/proxy-address.ts";
import { createSystemProxyReader, parseWindowsProxy, proxyCandidates } from "../../src/proxy/system-proxy.ts";
import { scratchDirectory, until } from "../../src/testing/index.ts";
import { FAR_HOST, startFarHost } from "./far-host.ts";

const SCUTIL = `<dictionary> {
  ExceptionsList : <array> {
    0 : *.local
  }
  ExcludeSimpleHostnames : 1
  HTTPEnable : 1
  HTTPPort : 8080
  HTTPProxy : 10.0.0.2
  HTTPSEnable : 0
  HTTPSProxy : 10.0.0.3
}`;
const FILES = { "/a?b=1": Buffer.from("the file") };
const via = (url: string) => ({ url, from: "env" }) as const;

async function fetchFile(options: Omit<DialOptions, "signal">, signal = new AbortController().signal) {
  const tls = await dialTls(FAR_HOST, { ...options, signal });
  // The far host answers 404 to a foreign Host header, so the file arrives only if get puts the
  // URL's host in place of the one passed here.
  return text(await get(tls, new URL(`https://${FAR_HOST}/a?b=1`), { Host: "other.example" }, signal));
}

test("addresses, bypass lists and the two kinds of settings", () => {
  const addresses = ["proxy.local:3128", "HTTP://proxy:80", "https://a:b@proxy:1/x?y", "socks5://proxy:1", " "];
  const normal = ["http://proxy.local:3128", "http://proxy", "https://a:b@proxy:1", undefined, undefined];
  assert.deepEqual(addresses.map(normalizeProxyUrl), normal);
  // Each row has an entry, a host it covers and a near miss. For example, xcorp.example ends in
  // corp.example but lacks the dot before it. A port in an entry does not narrow the match.
  for (const [entry, covered, other] of [
    [".corp.example", "Corp.example", "xcorp.example"],
    ["corp.example:443", "a.corp.example", "example"],
    ["*.example", "a.b.example", "aexample"],
    ["<local>", "intranet", "intranet.corp"],
    ["[::1]:8080", "[::1]", "[::2]"],
  ] as const) {
    assert.deepEqual([bypassed(covered, [entry]), bypassed(other, [entry])], [true, false], entry);
  }
  // An empty variable counts as unset, so the choice falls to all_proxy, which goes before
  // HTTP_PROXY.
  assert.equal(proxyFromEnv({ HTTPS_PROXY: "", all_proxy: "a:1", HTTP_PROXY: "b:2" }, "x.example"), "http://a:1");
  assert.equal(proxyFromEnv({ HTTP_PROXY: "b:2", NO_PROXY: "", no_proxy: "y, example" }, "x.example"), undefined);
  const registry =
    "  ProxyEnable  REG_DWORD  0x1\r\n  ProxyServer  REG_SZ  http=a:1;https=b:2\r\n  ProxyOverride  REG_SZ  a;<local>";
  assert.deepEqual(parseWindowsProxy(registry), { url: "http://b:2", bypass: ["a", "<local>"] });
  assert.equal(parseWindowsProxy(registry.replace("0x1", "0x0")), undefined);
});

test("the system's proxy is read once a minute, and comes after the environment's", async () => {
  let [reads, time] = [0, 0];
  const run = async () => (++reads === 1 ? SCUTIL : Promise.reject(new Error("no such program")));
  const system = createSystemProxyReader({ platform: "darwin", run, now: () => time });
  const waysTo = async (host: string, HTTPS_PROXY = "") =>
    (await proxyCandidates(host, { env: { HTTPS_PROXY }, system })).map(({ from, url }) => `${from} ${url}`);
  // p:1 differs from the system's address, so both are offered, the environment's first; an equal
  // address is listed once. nas.local matches *.local and nas has no dot, so neither gets a proxy.
  assert.deepEqual(
    await Promise.all([waysTo("a.b", "p:1"), waysTo("a.b", "10.0.0.2:8080"), waysTo("nas.local"), waysTo("nas")]),
    [["env http://p:1", "system http://10.0.0.2:8080"], ["env http://10.0.0.2:8080"], [], []],
  );
  time = 60_000;
  // Two reads in total: the four lookups above shared one, and the second comes at 60 seconds and
  // fails. The failure is kept too, or the next call would make it three.
  assert.deepEqual([await system(), await system(), reads], [undefined, undefined, 2]);
});

test("a host is reached directly and through a proxy, and only with a certificate that verifies", async (t) => {
  const { ca, port, proxy, secureProxy } = await startFarHost(t, FILES);
  const dial = () => connect(port, "127.0.0.1");
  for (const way of [{ dial }, { via: via(proxy) }, { via: via(secureProxy) }]) {
    assert.equal(await fetchFile({ ...way, ca }), "the file");
  }
  await assert.rejects(fetchFile({ via: via(proxy) }), { name: "DialError", message: /^TLS：/ });
  const socket = dial();
  // The signal is aborted before the dial starts, and the socket handed in must still be
  // destroyed, not left open.
  await assert.rejects(fetchFile({ dial: () => socket }, AbortSignal.abort("no error")), { message: "aborted" });
  assert.ok(socket.destroyed);
});

const skip = spawnSync("tinyproxy", ["-v"]).error && "tinyproxy is not installed";
test("a real proxy takes the login of the address, and refuses another", { skip }, async (t) => {
  const { ca, proxy } = await startFarHost(t, FILES);
  const probe = createServer().listen(0, "127.0.0.1");
  await once(probe, "listening");
  const { port } = probe.address() as AddressInfo;
  await once(probe.close(), "close");
  const config = join(scratchDirectory(t), "tinyproxy.conf");
  writeFileSync(
    config,
    `Port ${port}\nListen 127.0.0.1\nTimeout 60\nBasicAuth ann se.cret\nUpstream http ${new URL(proxy).host}\n`,
  );
  const child = spawn("tinyproxy", ["-d", "-c", config], { stdio: "ignore" });
  t.after(() => child.kill("SIGKILL"));

  const through = (login: string) => fetchFile({ ca, via: via(`http://${login}@127.0.0.1:${port}`) });
  // tinyproxy needs a moment before it listens, so failures are retried until the file comes. %2E
  // must be decoded to a dot to match the password in the config.
  await until(() =>
    through("ann:se%2Ecret").then(
      (file) => file === "the file",
      () => false,
    ),
  );
  await assert.rejects(through("ann:wrong"), { name: "DialError", message: /HTTP 40[17]/ });
});
