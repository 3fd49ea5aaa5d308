/*
 * Runs fetchPage with the real public fetch against a local HTTP server, so redirects, cookies,
 * limits and decoding are tested over actual connections. Only the name lookup and the test for
 * private hosts are replaced. Each test starts its own site and closes it afterwards.
 */
import assert from "node:assert/strict";
import { once } from "node:events";
import { createServer, type RequestListener } from "node:http";
import type { AddressInfo } from "node:net";
import { test, type TestContext } from "node:test";
import { createPublicFetch, fetchPage, type PageResult, readablePage } from "@plenvaro/web-pages";

/** A local site under any name. Only "inner.example.com" counts as a private host. */
async function siteOf(t: TestContext, answer: RequestListener) {
  // Port 0 lets the system choose a free port, which is known only after "listening".
  const server = createServer(answer).listen(0, "127.0.0.1");
  await once(server, "listening");
  const { fetch, close } = createPublicFetch({
    lookup: async (host) => [host === "inner.example.com" ? "127.0.0.2" : "127.0.0.1"],
    isPrivate: (address) => address !== "127.0.0.1",
  });
  t.after(async () => {
    await close();
    // Some answers are never ended, and their connections would keep the server open.
    server.close().closeAllConnections();
  });
  return { fetch, at: (host: string) => `http://${host}.example.com:${(server.address() as AddressInfo).port}` };
}

/**
 * One string for either outcome, so that a table of patterns can cover pages and failures alike.
 */
const told = (page: PageResult) => (page.ok ? page.html : page.reason);

test("redirects are followed to public hosts only, and the cookie stays with its origin", async (t) => {
  const { fetch, at } = await siteOf(t, ({ url = "", headers }, response) => {
    // The root shows the cookie it received. Any other path redirects to the host of that name,
    // except "/loop", which leads to itself.
    if (url === "/") response.end(headers.cookie ?? "no cookie");
    else response.writeHead(302, { location: url === "/loop" ? url : at(url.slice(1)) }).end();
  });
  // Each key is the path asked for on "shop". "/shop" comes back to the same origin and keeps the
  // cookie; "/other" changes the host and loses it.
  const cases = { shop: /^a=1$/, other: /^no cookie$/, inner: /内部网络/, loop: /跳转太多次/ };
  for (const [path, expected] of Object.entries(cases)) {
    assert.match(told(await fetchPage(fetch, `${at("shop")}/${path}`, { cookie: "a=1" })), expected);
  }
});

test("a page that is missing, too large or never ends fails alone; one in GBK is read", async (t) => {
  const { fetch, at } = await siteOf(t, ({ url }, response) => {
    if (url === "/gbk")
      response.writeHead(200, { "content-type": "text/html; charset=gbk" }).end(Buffer.from("cecacce2", "hex"));
    else if (url === "/large") response.write(Buffer.alloc(6 * 1024 * 1024));
    else if (url === "/endless") response.write("<p>");
    else response.writeHead(404).end();
  });
  // The "/large" answer writes 6 MB and never ends, so the case passes only if reading stops at
  // the limit.
  const cases = { gbk: /^问题$/, large: /页面太大/, gone: /^这个页面不存在（404）$/ };
  for (const [path, expected] of Object.entries(cases))
    assert.match(told(await fetchPage(fetch, `${at("shop")}/${path}`)), expected);
  // A short limit of its own, since this answer would otherwise hold the test for the default 15
  // seconds.
  assert.match(told(await fetchPage(fetch, `${at("shop")}/endless`, { timeoutMs: 50 })), /等太久/);
});

test("a page's title and headings are kept", () => {
  // The title inside the comment must not be taken for the page's own.
  const page = readablePage("<!-- <title>no</title> --><title>A &amp; B</title><nav>menu</nav><h2>保修</h2><p>两年");
  assert.deepEqual(page, { title: "A & B", text: "## 保修\n两年" });
});
