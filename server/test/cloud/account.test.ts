import assert from "node:assert/strict";
import { readdirSync, readFileSync } from "node:fs";
import { test, type TestContext } from "node:test";
import type { CloudAccountView, CloudLoginView } from "@plenvaro/api/routes/cloud/account";
import { MINUTE_MS } from "@plenvaro/contracts/durations";
import { dataOf, startTestServer } from "@plenvaro/server/testing";
import { serveCloud } from "@plenvaro/stand-ins/cloud";
import { secretsOf } from "./cloud-kit.ts";
import { CLOUD_TOKEN_SECRET_ID } from "../../src/assembly/cloud-link.ts";

const EMAIL = "Mei@Brand.example";

async function startUnlinked(t: TestContext) {
  const cloud = await serveCloud();
  const server = await startTestServer(t, { env: { PLENVARO_CLOUD_BASE_URL: cloud.url } });
  t.after(() => cloud.close());
  // Both sides must read one clock. Without this the cloud would stay behind whenever a test calls
  // server.advance. It is a function, so that each reading gives the time of that moment.
  cloud.frame.now = () => server.now();
  const { owner } = server;

  /** Asks for a link, and gives the path that the mail leads to. */
  const mailLink = async (email = EMAIL) => {
    await dataOf(owner.post("/v1/cloud/account/magic-link", { email }));
    // With no mail in the list this gives an empty string, which then fails the check of the
    // address below and shows up there.
    const mail = cloud.signIn.mails.at(-1)?.url ?? "";
    assert.ok(mail.startsWith(`${server.url}/v1/cloud/account/callback?`), mail);
    // What is left is the path with its query, as the test clients take paths and not whole
    // addresses.
    return mail.slice(server.url.length);
  };
  const codeFor = async (email: string) => {
    await dataOf(owner.post("/v1/cloud/account/code", { email }));
    // The last mail is the right one only because the request before it has been awaited. Two
    // codes asked for at the same time could be mixed up.
    return cloud.signIn.mails.at(-1)?.code ?? "";
  };
  return { cloud, server, owner, mailLink, codeFor };
}

test("a mailed link connects the account once, whoever opens it, and a new brand gets a token of its own", async (t) => {
  const { cloud, server, owner, mailLink } = await startUnlinked(t);
  const path = await mailLink();
  const view = await dataOf(server.stranger.get<CloudAccountView>(path));
  // The address was sent with capitals, and the view gives it in lower case.
  assert.deepEqual([view.linked, view.email], [true, "mei@brand.example"]);
  // The first opening used the link up, so the same path now gives 404 and not a second success.
  const again = await server.stranger.get(path);
  assert.deepEqual([again.status, again.error?.message], [404, "这条关联链接已经失效了，回工作台重新发一次"]);
  // While an account is linked, no further link can be asked for.
  assert.equal((await owner.post("/v1/cloud/account/magic-link", { email: EMAIL })).status, 409);
  assert.equal(cloud.signIn.openSessions(), 0);
  // The owner had only the address of the first start.
  assert.equal(server.inside.ownerEmail(), "mei@brand.example");
  await server.waitForEvent("cloud.account_linked");

  const [company] = await dataOf(owner.get<{ id: string }[]>("/v1/organizations"));
  const { workspace_id } = await dataOf(
    owner.post<{ workspace_id: string }>(`/v1/organizations/${company?.id}/brands`, { name: "Two" }),
  );
  // The wait names the workspace, because the owner's brand has an event of the same type.
  await server.waitForEvent("cloud.account_linked", { workspace_id });
  const tokens = [owner.workspace_id, workspace_id].map(
    (id) => secretsOf(server, id).get(CLOUD_TOKEN_SECRET_ID)?.token,
  );
  // Two missing tokens would make a set of one. If just one were missing, the check against the
  // cloud's accounts below would fail.
  assert.equal(new Set(tokens).size, 2);
  assert.deepEqual(
    tokens.map((token) => cloud.frame.accounts.verify(token)?.workspace_id),
    [owner.workspace_id, workspace_id],
  );

  // The whole data directory is searched, not only the files known to hold secrets. Read as
  // latin1, each byte becomes one character, so binary files can be searched like text.
  const files = readdirSync(server.dataDir, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile());
  const bytes = files.map(({ parentPath, name }) => readFileSync(`${parentPath}/${name}`, "latin1")).join("");
  for (const token of tokens) assert.ok(token && !bytes.includes(token));
  assert.deepEqual(server.reports, []);
});

test("a link is refused when it is late, of another address, or overtaken by another login", async (t) => {
  const { cloud, server, owner, mailLink, codeFor } = await startUnlinked(t);
  const late = await mailLink();
  // One millisecond past thirty minutes is late enough for a refusal.
  await server.advance(30 * MINUTE_MS + 1);
  assert.equal((await server.stranger.get(late)).status, 404);

  const mine = new URL(await mailLink(), server.url);
  // This request goes straight to the cloud and not through the server, so the server knows of no
  // login for that address.
  await fetch(`${cloud.url}/v1/cloud/auth/magic-link`, {
    method: "POST",
    headers: { "content-type": "application/json" },
    body: JSON.stringify({ email: "eve@elsewhere.example", callback_url: server.url, state: "0".repeat(32) }),
  });
  const foreignToken = new URL(cloud.signIn.mails.at(-1)?.url ?? "").searchParams.get("token") ?? "";
  // The link keeps its other parameters and gets a token that was mailed to another address. The
  // server must notice the mismatch, answer 409 and stay unlinked.
  mine.searchParams.set("token", foreignToken);
  assert.equal((await server.stranger.get(mine.pathname + mine.search)).status, 409);
  assert.equal((await dataOf(owner.get<CloudAccountView>("/v1/cloud/account"))).linked, false);

  const waiting = await mailLink();
  // While the cloud is out of reach, the mailed link isn't used up.
  cloud.frame.outage = /auth\/verify/;
  assert.equal((await server.stranger.get(waiting)).status, 502);
  cloud.frame.outage = undefined;
  const email = "first@brand.example";
  // A login by code finishes first, so the mailed link, still unused after the 502, now meets an
  // account that is already linked. It gets 409, and the address of the first login stays.
  await dataOf(owner.post("/v1/cloud/account/login", { email, code: await codeFor(email) }));
  assert.equal((await server.stranger.get(waiting)).status, 409);
  assert.equal((await dataOf(owner.get<CloudAccountView>("/v1/cloud/account"))).email, email);
  assert.equal(cloud.signIn.openSessions(), 0);
});

test("a login by code or password links, renews only the same account, and can be undone", async (t) => {
  const { cloud, server, owner, codeFor } = await startUnlinked(t);
  const logIn = (body: object) => owner.post<CloudLoginView>("/v1/cloud/account/login", body);
  assert.deepEqual(await dataOf(owner.get("/v1/cloud/account/sign-in")), {
    password_min: 8,
    otp_length: 6,
    otp_ttl_seconds: 600,
    terms_version: "2026-01",
  });
  // Seven digits can't match by luck, since real codes have six.
  const wrong = await logIn({ email: EMAIL, code: "0000000" });
  assert.deepEqual([wrong.status, wrong.error?.details], [400, { reason: "invalid_code" }]);

  const linked = await dataOf(logIn({ email: EMAIL, code: await codeFor(EMAIL) }));
  // The 100 credits given at registration are the balance from which the sums below start.
  assert.deepEqual([linked.registered, linked.bonus_credits], [true, 100]);
  // The secret is read again at each call, because a renewal replaces it.
  const tokenNow = () => secretsOf(server, owner.workspace_id).get(CLOUD_TOKEN_SECRET_ID)?.token;
  const first = tokenNow();

  // The code itself is valid here. The login is refused because a refresh may not change the
  // account, and the token in use has to survive the attempt.
  const other = await logIn({ email: "b@brand.example", code: await codeFor("b@brand.example"), refresh: true });
  assert.deepEqual([other.status, other.error?.details], [409, { reason: "other_account" }]);
  assert.equal(tokenNow(), first);
  cloud.signIn.setPassword(EMAIL, "long enough");
  // With a space in front and all in capitals, the address must still count as the linked account.
  const renewal = { email: ` ${EMAIL.toUpperCase()}`, password: "long enough", refresh: true };
  await dataOf(logIn(renewal));
  assert.notEqual(tokenNow(), first);
  // A renewal also ends the old token at the cloud, so just one of the two works afterwards.
  assert.equal(cloud.frame.accounts.verify(first), undefined);

  const code = await codeFor("proof@brand.example");
  // A proof gives back only the confirmed address, in lower case, and leaves no session open at
  // the cloud.
  const proof = await dataOf(owner.post("/v1/cloud/account/proof", { email: "Proof@brand.example", code }));
  assert.deepEqual(proof, { email: "proof@brand.example" });
  assert.equal(cloud.signIn.openSessions(), 0);

  // Taken before the account is unlinked, so that the cloud can be asked afterwards whether it
  // still accepts this token.
  const last = tokenNow();
  const creditsNow = async () =>
    (await dataOf(owner.get<{ balance: { available: number } }>("/v1/cloud/credits"))).balance.available;
  // The 11 extra credits make this balance, 100 + 11 = 111, differ from that of a fresh account.
  // The 100 read at the end therefore can't be left over from the first account.
  cloud.wallet.move(cloud.frame.accounts.ensureAccount(EMAIL).org_id, 11);
  assert.equal(await creditsNow(), 111);
  assert.deepEqual(await dataOf(owner.delete("/v1/cloud/account")), { revoked: true });
  assert.equal(cloud.frame.accounts.verify(last), undefined);
  assert.deepEqual(await dataOf(owner.get("/v1/cloud/account")), { linked: false });
  // Another account has credits of its own.
  await dataOf(logIn({ email: "b@brand.example", code: await codeFor("b@brand.example") }));
  assert.equal(await creditsNow(), 100);
});

test("without a cloud address nothing is sent, and every feature says so", async (t) => {
  const server = await startTestServer(t);
  const { owner } = server;
  const begun = await owner.post("/v1/cloud/account/magic-link", { email: EMAIL });
  assert.deepEqual([begun.status, begun.error?.details], [409, { reason: "no_cloud" }]);
  // A stored token alone doesn't make a link: with no cloud address the credits still say that
  // nothing is linked.
  secretsOf(server, owner.workspace_id).put(CLOUD_TOKEN_SECRET_ID, { token: "pwt_of_another_time" });
  const credits = await dataOf(owner.get<{ linked: boolean }>("/v1/cloud/credits"));
  assert.equal(credits.linked, false);
  const bought = await owner.post("/v1/cloud/data/tasks", { capability: "leads.companies" });
  assert.deepEqual([bought.status, bought.error?.details], [409, { reason: "not_linked" }]);
  const searched = await owner.post("/v1/cloud/search/serp", {
    query: "tents",
    engine: "google",
    country: "us",
    language: "en",
  });
  // The refusals differ by feature: asking for a link gives no_cloud, buying data gives
  // not_linked, and a search gives 503 with not_configured.
  assert.deepEqual([searched.status, searched.error?.details], [503, { reason: "not_configured" }]);
});
