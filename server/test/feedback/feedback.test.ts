/*
 * Drives the feedback routes of a test server against a cloud served by the test itself, then
 * exercises the stderr tap alone. Diagnostics start as lines written to stderr or posted as client
 * errors, and reach the cloud only with a submission that asks for them. Replays take another
 * path: a person opens a page, and a later call attaches the recording to it. Both server tests
 * depend on a link token and on the cloud's clock following the server's.
 */
import assert from "node:assert/strict";
import { test, type TestContext } from "node:test";
import { HOUR_MS } from "@plenvaro/contracts/durations";
import { serveCloud } from "@plenvaro/stand-ins/cloud";
import { CLOUD_TOKEN_SECRET_ID } from "../../src/assembly/cloud-link.ts";
import { createErrorRing, tapStderr } from "../../src/feedback/error-ring.ts";
import { createOwnerSetupCode } from "../../src/program/owner-setup-code.ts";
import { dataOf, startTestServer } from "../../src/testing/index.ts";
import { brandOf } from "../runs/run-kit.ts";

const PAGE = { include_diagnostics: false, route: "/matters?q=kim#top", locale: "zh" };
const FEEDBACK = { ...PAGE, kind: "bug", message: "打不开", contact: " ann@example.com " };

/**
 * The cloud has to be up first, because its URL goes into the server's environment. Its clock then
 * reads the server's, so advancing the server ages both sides together. SHOP_TOKEN is set so that
 * a known secret value can turn up in a log line.
 */
async function startLinked(t: TestContext) {
  const cloud = await serveCloud();
  t.after(() => cloud.close());
  const server = await startTestServer(t, { env: { PLENVARO_CLOUD_BASE_URL: cloud.url, SHOP_TOKEN: "short+tok/en" } });
  cloud.frame.now = () => server.now();
  brandOf(server).secrets.put(CLOUD_TOKEN_SECRET_ID, { token: cloud.frame.link(server.owner.workspace_id) });
  return { cloud, server, owner: server.owner };
}

test("feedback carries the latest errors only when asked to, scrubbed, and never a way in", async (t) => {
  t.mock.method(process.stderr, "write", () => true);
  const { cloud, server, owner } = await startLinked(t);
  // Neither the setup code nor the enter link in the next write may show up in diagnostics: the
  // list expected below has two entries, and they come from other lines.
  createOwnerSetupCode({ ownerEmail: () => "" }).announce();
  // One write carries two lines. The second comes out with its tab as a space, the quoted text as
  // «…», 1234567 as <num> and the SHOP_TOKEN value redacted.
  process.stderr.write(`open /#plenvaro-enter=abc\ncan't send\t"Dear Kim" for 1234567 with short+tok/en\n`);
  await dataOf(
    owner.post("/v1/client-errors", { kind: "render", name: "Error", message: "load failed", route: "/a?b" }),
  );

  await dataOf(owner.post("/v1/feedback", FEEDBACK));
  await dataOf(owner.post("/v1/feedback", { ...FEEDBACK, include_diagnostics: true }));
  const [plain, detailed] = cloud.feedback.submissions;
  assert.deepEqual(plain, {
    kind: "bug",
    message: "打不开",
    contact: "ann@example.com",
    route: "/matters",
    locale: "zh",
  });
  assert.deepEqual(detailed?.diagnostics?.errors, [
    "can't send «…» for <num> with [redacted:secret]",
    "[client-error] Error: load failed kind=«…» route=«…» ua=«…»",
  ]);

  // 1,100,000 groups of four characters make 4.4 million characters of base64, about 3.3 MB once
  // decoded.
  const screenshot = { content_type: "image/png", data_base64: "AAAA".repeat(1_100_000) };
  assert.equal(
    (await owner.post("/v1/feedback", { ...FEEDBACK, screenshot })).error?.message,
    "截图太大了，换一张小一点的",
  );
  // The link token was stored for the owner's brand alone, so the added brand is answered with
  // 409.
  assert.equal((await (await server.addBrand()).post("/v1/feedback", FEEDBACK)).status, 409);
});

test("a replay goes to the newest page that its person has open", async (t) => {
  const { cloud, server, owner } = await startLinked(t);
  const attach = async (replay_session_id = "replay-0001", person = owner) =>
    (await person.post("/v1/feedback/sessions/replay", { replay_session_id })).error?.message;
  for (const _page of [1, 2]) await dataOf(owner.post("/v1/feedback/sessions", PAGE));
  const pages = [...cloud.feedback.pages.values()];
  const NO_PAGE = "没有开着的反馈页，先点「反馈」再开录";

  assert.equal(await attach("replay-0001", await server.addPerson()), NO_PAGE);
  assert.equal(await attach("?"), "回放编号云上不收");
  assert.equal(await attach(), undefined);
  assert.deepEqual(
    pages.map((page) => page.replay_session_id),
    [undefined, "replay-0001"],
  );
  assert.partialDeepStrictEqual(await dataOf(owner.get("/v1/feedback/sessions/current")), { replay_attached: true });
  for (const page of pages) page.isSubmitted = true;
  assert.equal(await attach(), "这个反馈页已经交过或过期了");
  // The pattern makes the cloud fail for replay calls. It stays set to the end, yet an hour later
  // the answer is that no page is open, not that the cloud can't be reached.
  cloud.frame.outage = /replay/;
  assert.equal(await attach(), "连不上Plenvaro云，回放没能挂到反馈页上");
  await server.advance(HOUR_MS);
  assert.equal(await attach(), NO_PAGE);
});

test("the tap keeps the last whole lines, and disturbs neither the stream nor a later tap", () => {
  const written: unknown[] = [];
  const [ring, later, stream] = [
    createErrorRing(3),
    createErrorRing(),
    { write: (chunk: unknown) => written.push(chunk) > 0 },
  ];
  const remove = tapStderr(ring, stream, (line) => line === "fails" && assert.fail());
  // A ring of three ends with "a", "xy" and "z". Blank lines and surrounding spaces go, "x" and
  // the buffer "y\n" join across chunks, the 8,001 dashes without a line end are given up, and
  // "rest" is still unfinished.
  const chunks = ["old\n", "fails\n", " a\r\n\r\nx", Buffer.from("y\n"), "-".repeat(8_001), "z\nrest"];
  for (const chunk of chunks) stream.write(chunk);
  assert.deepEqual([ring.lines(), written.join("")], [["a", "xy", "z"], chunks.join("")]);
  // The second tap goes on before the first is removed, so removal out of order must leave it
  // working. It also shows the cut of a line from 5,000 to 4,000 characters.
  tapStderr(later, stream);
  remove();
  stream.write(`${"b".repeat(5_000)}\n`);
  assert.deepEqual(later.lines(), ["b".repeat(4_000)]);
});
