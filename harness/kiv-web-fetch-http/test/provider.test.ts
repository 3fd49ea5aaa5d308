/*
 * Tests HttpFetchProvider from outside, mostly against a LocalSite whose pages are set by each
 * test. The cases cover decoding and limits, the checks on each redirect, the host's dispatcher,
 * aborts and bad settings. Failures are told apart by the code and message of the error, and the
 * site's record of visits shows which requests really arrived.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { WebError } from "@quorvane-ai/kiv-web";
import { LocalSite } from "@quorvane-ai/kiv-web/testing";
import { Agent } from "undici";
import { HttpFetchProvider } from "../src/index.ts";

/**
 * Stays unaborted for all tests; the one about aborts brings its own controller.
 */
const { signal } = new AbortController();

test("a body is read by its type and charset, within the limits", async () => {
  await using site = await LocalSite.start({});
  // Several cases sit on the edge of a limit. "{}" is two bytes and two characters, so limits of 2
  // leave it whole. "a😀" is three UTF-16 units, and a cut at 2 would split the emoji, so "a"
  // remains. "aé" is three bytes, and a cap of 2 splits the "é", whose first byte the decoder must
  // hold back rather than call invalid.
  const cases: [type: string, body: string | number[], limits: object, outcome: [string, string, boolean] | RegExp][] =
    [
      ['Text/HTML; CharSet="ISO-8859-1"', [0xe9], {}, ["html", "é", false]],
      ["application/ld+json", "{}", { maxResponseBytes: 2, maxBodyChars: 2 }, ["text", "{}", false]],
      ["text/plain", "a😀", { maxBodyChars: 2 }, ["text", "a", true]],
      ["text/plain", [0xff], {}, ["text", "\ufffd", false]],
      ["text/plain; charset=utf-8, iso-8859-1", "aé", { maxResponseBytes: 2 }, ["text", "a", true]],
      ["text/plain; charset=utf-8, iso-8859-1", [0xff], {}, /not valid UTF-8/],
      ["text/plain; charset=klingon", "a", {}, /^unsupported charset "klingon"$/],
      ["application/pdf", "a", {}, /^unsupported content type "application\/pdf"$/],
      ["", "a", {}, /^unsupported content type "unknown"$/],
    ];
  const url = `${site.origin}/`;
  for (const [type, body, limits, outcome] of cases) {
    // The 404 shows that an error status is still a result with a body. An empty type sends no
    // header at all, which is reported as "unknown".
    site.pages.set("/", ({ response }) =>
      response.writeHead(404, type ? { "content-type": type } : {}).end(Buffer.from(body)),
    );
    const fetching = new HttpFetchProvider(limits).fetch({ url }, signal);
    if (outcome instanceof RegExp) {
      await assert.rejects(fetching, { code: "WEB_UNSUPPORTED_CONTENT_TYPE", message: outcome });
    } else {
      const [kind, content, truncated] = outcome;
      assert.deepEqual(await fetching, { url, statusCode: 404, body: { kind, content }, truncated });
    }
  }
});

test("every hop passes the address rule and the host's check before it is asked", async () => {
  // Without `to`, the page redirects to itself, which gives the last case its endless chain.
  await using site = await LocalSite.start({
    "/go": ({ response, url }) => response.writeHead(302, { location: url.searchParams.get("to") ?? "/go" }).end(),
  });
  const provider = new HttpFetchProvider(
    {},
    {
      async checkHop({ pathname }) {
        if (pathname === "/private") throw new WebError("not there", "WEB_BLOCKED_URL");
      },
    },
  );
  const cases = [
    ["/go", "WEB_INVALID_URL", "invalid URL: /go"],
    [`${site.origin}/go?to=file:///etc`, "WEB_INVALID_URL", /^unsupported URL scheme "file:"/],
    [`${site.origin}/go?to=http://ann@localhost`, "WEB_BLOCKED_URL", "credentials in URLs are not allowed"],
    [`${site.origin}/go?to=/private`, "WEB_BLOCKED_URL", "not there"],
    [`${site.origin}/go`, "WEB_PROVIDER_ERROR", /more than 5 redirects/],
  ] as const;
  for (const [url, code, message] of cases) await assert.rejects(provider.fetch({ url }, signal), { code, message });
  // Three cases visit /go once before their target is refused, and the endless one makes a first
  // request and five redirects. The relative "/go" is refused before any request.
  assert.deepEqual([site.visitsOf("/private").length, site.visitsOf("/go").length], [0, 3 + 6]);
});

test("the host's dispatcher makes the connections", async () => {
  // Fails each connection, so its message in the error proves that the request went through it.
  const dispatcher = new Agent({ connect: (_, done) => done(new Error("not through here"), null) });
  const provider = new HttpFetchProvider({}, { dispatcher: dispatcher as never });
  await assert.rejects(provider.fetch({ url: "http://127.0.0.1:8000/" }, signal), {
    code: "WEB_PROVIDER_ERROR",
    message: /^web fetch failed: .*not through here/,
  });
});

test("an abort is no time-out, and neither it nor a refused type leaves a connection open", async () => {
  const caller = new AbortController();
  // /slow aborts the caller and never answers, so the abort meets a request under way. /film never
  // ends its body, so its connection stays open until the client lets go.
  await using site = await LocalSite.start({
    "/slow": () => caller.abort(),
    "/film": ({ response }) => response.writeHead(200, { "content-type": "video/mp4" }).write("…"),
  });
  const provider = new HttpFetchProvider({});
  await assert.rejects(provider.fetch({ url: `${site.origin}/slow` }, caller.signal), { code: "WEB_ABORTED" });
  await assert.rejects(provider.fetch({ url: `${site.origin}/film` }, signal), /unsupported content type/);
  // Doesn't finish until the connection of each visit has closed.
  await Promise.all(site.visits.map(({ closed }) => closed));
});

test("limits that make no sense are refused", () => {
  // A time-out of 2 ** 31 is one more than the longest delay that Node's timers take.
  for (const limits of [{ maxResponseBytes: 0 }, { maxBodyChars: -1 }, { timeoutMs: 2 ** 31 }, { maxRedirects: 0.5 }]) {
    assert.throws(() => new HttpFetchProvider(limits), /web-fetch-http: \w+ must be/);
  }
});
