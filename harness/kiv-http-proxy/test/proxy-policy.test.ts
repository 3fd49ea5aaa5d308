import assert from "node:assert/strict";
import { test } from "node:test";
import { bypassesProxy, isLoopbackHost, proxyRouteFor, resolveProxyPolicy, withLoopback } from "../src/index.ts";

const A = "http://a:1";
const B = "https://b:2";

function accessor(variables: Record<string, string>): { get(name: string): string | undefined } {
  return { get: (name) => variables[name] };
}

test("each scheme finds its proxy, and a variable that can't be followed makes it connect directly", () => {
  const cases: [variables: Record<string, string>, http: string | undefined, https: string | undefined][] = [
    [{}, undefined, undefined],
    [{ http_proxy: A }, A, A],
    [{ https_proxy: B }, undefined, B],
    [{ all_proxy: A, https_proxy: B }, A, B],
    [{ HTTP_PROXY: A, http_proxy: B }, B, B],
    [{ HTTP_PROXY: A, http_proxy: "" }, A, A],
    [{ http_proxy: "ftp://proxy:21", all_proxy: A }, undefined, A],
    [{ http_proxy: A, https_proxy: "no url" }, A, undefined],
    [{ all_proxy: "socks5://proxy" }, undefined, undefined],
    [{ all_proxy: A, no_proxy: "*" }, undefined, undefined],
  ];
  for (const [variables, http, https] of cases) {
    const env = accessor(variables);
    const routes = [proxyRouteFor("http://shop.test", env), proxyRouteFor("https://shop.test", env)];
    assert.deepEqual(routes, [http, https], JSON.stringify(variables));
    assert.equal(proxyRouteFor("http://127.0.0.9", env), undefined);
  }
});

test("a person is told which variables aren't followed, without their values", () => {
  const env = accessor({ ALL_PROXY: "socks5://me:secret@proxy", http_proxy: "ftp://proxy:21", https_proxy: "proxy" });
  const { policy, diagnostics } = resolveProxyPolicy(env);
  assert.equal(policy.source, "none");
  assert.deepEqual(diagnostics, [
    {
      kind: "socks",
      origin: "ALL_PROXY",
      message:
        "ALL_PROXY names a SOCKS proxy, which is not supported; connecting directly for that scheme — set an http:// or https:// proxy URL instead",
    },
    {
      kind: "invalid",
      origin: "http_proxy",
      message:
        "http_proxy uses the unsupported ftp:// scheme; connecting directly for that scheme — set an http:// or https:// proxy URL instead",
    },
    { kind: "invalid", origin: "https_proxy", message: "https_proxy is not a valid URL; connecting directly" },
  ]);
});

test("this machine joins the list of hosts without a proxy", () => {
  assert.equal(withLoopback(), "localhost,127.0.0.1,::1");
  assert.equal(withLoopback(" Shop.Test, intern\tLOCALHOST"), "Shop.Test,intern,LOCALHOST,127.0.0.1,::1");
  assert.equal(withLoopback("a, *"), "*");
});

test("the list knows names, the names below them, addresses and ports", () => {
  const cases: [list: string, url: string, bypasses: boolean][] = [
    ["*", "http://any.test", true],
    [".shop.test", "http://shop.test", true],
    ["*.shop.test", "http://a.b.shop.test.", true],
    ["SHOP.test.", "http://www.shop.test", true],
    ["shop.test", "http://myshop.test", false],
    ["shop.test:8080", "http://shop.test:8080", true],
    ["shop.test:443", "https://shop.test", true],
    ["shop.test:443", "http://shop.test", false],
    ["[::1]:8080", "http://[::1]:8080", true],
    ["[::1]:8080", "http://[::1]", false],
    ["::1", "http://[::1]:9", true],
    [", .", "http://shop.test", false],
  ];
  for (const [list, url, bypasses] of cases)
    assert.equal(bypassesProxy(list, new URL(url)), bypasses, `${list} ${url}`);
});

test("this machine is known by all its names", () => {
  const names = ["LOCALHOST.", "api.localhost", "[::1]", "::", "0.0.0.0", "127.9.9.9", "::ffff:127.0.0.1"];
  for (const name of [...names, "::ffff:7f00:1"]) assert.ok(isLoopbackHost(name), name);
  for (const name of ["::ffff:8000:1", "128.0.0.1", "127.0.0.1.shop.test"]) assert.ok(!isLoopbackHost(name), name);
});
