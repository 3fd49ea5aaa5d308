/*
 * Tests the outgoing side of the providers: masking secrets, calling a service and reading a
 * Messages answer. Masking and reading are checked on plain values, while the service call runs
 * against a `LocalSite`, whose pages misbehave on purpose and whose record of visits shows what
 * was really requested.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { LocalSite } from "../src/testing/index.ts";
import { callService, maskSecrets, messagesSearchSources, secretsInAddress } from "../src/wire/index.ts";

test("what looks like a secret is masked", () => {
  // The password in the first address has an `@` of its own, so the mask must reach to the last
  // one. `max_tokens` stays: its name ends in "tokens", not "token", and its value is a number.
  const cases = [
    ["https://ann:p@ss@example.com/a?q=1", "https://[redacted]@example.com/a?q=1"],
    ["https://example.com/mcp?exaApiKey=abc&q=1", "https://example.com/mcp?exaApiKey=[redacted]&q=1"],
    ['{"api_key":"abc","max_tokens":5}', '{"api_key":"[redacted]","max_tokens":5}'],
    ["Bearer abcdefgh1 or sk-abcdefgh1", "Bearer [redacted] or [redacted]"],
  ];
  for (const [text = "", masked] of cases) assert.equal(maskSecrets(text), masked);
});

test("a known secret is masked whole, also when a pattern knows only its beginning", () => {
  // The pattern for `sk-` stops at the dot and would leave ".second/half" readable.
  const key = "sk-abcdefgh.second/half";
  assert.equal(maskSecrets(`bad key ${key}`, [key]), "bad key [redacted]");
  // A lone user name is a secret in two forms: plain, and as the Base64 text that basic
  // authentication sends.
  const secrets = secretsInAddress("https://token-as-user@example.com/");
  assert.equal(maskSecrets(`token-as-user ${btoa("token-as-user:")}`, secrets), "[redacted] [redacted]");
});

test("a service call follows no redirect, reads no more than 5 MiB and quotes no key", async () => {
  await using site = await LocalSite.start({
    "/moved": ({ response }) => response.writeHead(307, { location: "/elsewhere" }).end(),
    "/huge": ({ response }) => response.end(Buffer.alloc(5 * 1024 ** 2 + 1)),
    "/echo": ({ response, url, request }) =>
      response.writeHead(403).end(`${url.searchParams.get("key")} ${request.headers.authorization} the-own-key`),
  });
  const get = (endpoint: string): Promise<unknown> =>
    callService({ endpoint, method: "GET", secrets: ["the-own-key"] }, new AbortController().signal);
  await assert.rejects(get(`${site.origin}/moved`), /redirect/);
  // A followed redirect would be recorded here, although that path has no page.
  assert.equal(site.visitsOf("/elsewhere").length, 0);
  await assert.rejects(get(`${site.origin}/huge`), /larger than 5 MiB/);
  // The page echoes the key parameter, the Basic header made from the user info, and the declared
  // secret. None has a form that a pattern knows, so they must be masked as known values.
  await assert.rejects(get(`${site.origin.replace("//", "//ann:hunter22@")}/echo?key=in-the-address`), {
    message: "HTTP 403: [redacted] Basic [redacted] [redacted]",
  });
});

test("a Messages answer gives each address once, with its first citation", () => {
  const found = (title: string): object => ({
    type: "web_search_tool_result",
    content: [{ type: "web_search_result", url: "https://a", title, page_age: "2 days" }],
  });
  // The empty quote is passed over, so "first" becomes the snippet.
  const citations = ["", "first", "second"].map((text) => ({ url: "https://a", cited_text: text }));
  assert.deepEqual(messagesSearchSources({ content: [found("A"), found("B"), { type: "text", citations }] }), [
    { url: "https://a", title: "A", snippet: "first", publishedAt: "2 days" },
  ]);
  // Citations without a result block mean that no search took place, which is told apart from a
  // search without hits.
  assert.equal(messagesSearchSources({ content: [{ type: "text", citations }] }), undefined);
});
