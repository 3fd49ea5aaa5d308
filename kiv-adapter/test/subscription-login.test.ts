/*
 * Drives `createSubscriptionLogin` against a model server started for each test, from sign-in
 * through refresh, chat and search to the errors that a person gets. `personAt` joins a new map of
 * records to the server's account settings, so a person starts signed out unless a grant is
 * passed. `session` and `finalAddress` play the browser: the first remembers the page to open, the
 * second fetches it and reads where it redirects. Assertions compare what the login answers with
 * what the map holds and which requests the server received.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { Hold, type ModelServer, startModelServer } from "@quorvane-ai/kiv-llm-client/testing";
import {
  createSubscriptionLogin,
  type CredentialRecord,
  type CredentialRecords,
  type SignInSession,
  SUBSCRIPTION_CHAT_PROVIDER as PROVIDER,
  SUBSCRIPTION_RECORD_SCOPE,
} from "../src/index.ts";
import { piCredentialStore } from "../src/subscription/credential-store.ts";

const KEY = `${SUBSCRIPTION_RECORD_SCOPE}/${PROVIDER}`;
const HELLO = { model: "gpt-5.5", messages: [{ role: "user" as const, content: "Hello" }] };

function recordsIn(rows: Map<string, CredentialRecord>): CredentialRecords {
  // The tail of a queue of changes. Each mutation waits for the one before it and reads the row
  // only then, so calls that want a refresh at the same moment can find the grant that the first
  // of them stored.
  let last: Promise<unknown> = Promise.resolve();
  return {
    readRecord: async (key) => rows.get(key),
    listRecords: async () => [...rows].map(([key, { kind }]) => ({ key, kind })),
    deleteRecord: async (key) => void rows.delete(key),
    modifyRecord(key, mutate) {
      const change = last.then(async () => {
        const record = await mutate(rows.get(key));
        // A mutation that answers undefined leaves the row alone, and its caller gets the record
        // as it stands.
        if (record !== undefined) rows.set(key, record);
        return rows.get(key);
      });
      // `allSettled` doesn't reject, so a failed mutation can't block those queued behind it. Its
      // own caller still sees the failure through `change`.
      last = Promise.allSettled([change]);
      return change;
    },
  };
}

function personAt({ account }: ModelServer, payload?: { expires: number }) {
  // Without a payload the map is constructed from undefined, which makes it empty.
  const rows = new Map<string, CredentialRecord>(payload && [[KEY, { kind: "grant", payload }]]);
  return { rows, login: createSubscriptionLogin(recordsIn(rows), { settings: account.settings }) };
}

/** `answer` gets the sign-in page and the signal that ends the question. */
function session(answer: (page: string, signal?: AbortSignal) => Promise<string>): SignInSession {
  let page = "";
  return {
    notify(event) {
      // `prompt` passes this page on, so the event has to come before the question.
      if (event.type === "auth-url") page = event.url;
    },
    prompt: ({ signal }) => answer(page, signal),
  };
}

/**
 * With `manual` the redirect isn't followed: its `location` can be read without visiting the
 * return address.
 */
const finalAddress = async (page: string) => (await fetch(page, { redirect: "manual" })).headers.get("location") ?? "";
const tokenRequests = ({ otherRequests }: ModelServer) => otherRequests.filter(({ path }) => path === "/oauth/token");

test("the browser's return ends the sign-in; the grant serves until the person signs out", async () => {
  await using server = await startModelServer({ otherwise: { text: "Hi" } });
  const { login, rows } = personAt(server);
  await assert.rejects(login.complete(PROVIDER, HELLO), { name: "SubscriptionChatError", kind: "sign_in" });
  let asking: AbortSignal | undefined;
  const browser = session(async (page, signal) => {
    asking = signal;
    const back = await finalAddress(page);
    // A return with the wrong state is refused but doesn't end the sign-in, as the genuine one
    // right after it still succeeds.
    assert.equal((await fetch(back.replace(/state=.*/, "state=forged"))).status, 400);
    await fetch(back);
    // This answer never settles, so only the browser's return can complete the sign-in.
    return new Promise(() => {});
  });
  await login.signIn(PROVIDER, browser);
  // Once the browser has returned, the open question is ended through its signal.
  assert.equal(asking?.aborted, true);
  assert.equal(rows.get(KEY)?.kind, "grant");
  assert.equal((await login.complete(PROVIDER, HELLO)).text, "Hi");
  await login.signOut(PROVIDER);
  await assert.rejects(login.complete(PROVIDER, HELLO), { kind: "sign_in" });
});

test("a pasted address signs in only when it belongs to this sign-in, and a cancelled one stores nothing", async () => {
  await using server = await startModelServer();
  const { login, rows } = personAt(server);
  // The same check must hold for an address given as an answer: here everything from `state=`
  // onwards is replaced.
  const forged = session(async (page) => (await finalAddress(page)).replace(/state=.*/, "state=forged"));
  await assert.rejects(login.signIn(PROVIDER, forged), /doesn't belong/);
  const declining = session(() => Promise.reject(new Error("登录已取消")));
  await assert.rejects(login.signIn(PROVIDER, declining), /登录已取消/);
  const aborted = { ...session(finalAddress), signal: AbortSignal.abort() };
  await assert.rejects(login.signIn(PROVIDER, aborted), { name: "AbortError" });
  // None of the three failed attempts left a record, and the next one shows that they don't stand
  // in the way of a good one.
  assert.equal(rows.size, 0);
  await login.signIn(PROVIDER, session(finalAddress));
  assert.equal(rows.size, 1);
});

test("calls share one refresh, whether the token ran out or was ended early", async () => {
  await using server = await startModelServer({ otherwise: { text: "Hi" } });
  // An expiry of 0 lies in the past, so the first calls already need a new token.
  const { login } = personAt(server, { ...server.account.grant(), expires: 0 });
  const three = () => Promise.all([1, 2, 3].map(() => login.complete(PROVIDER, HELLO)));
  await three();
  // One token request served three calls, and all three reached the model.
  assert.deepEqual([tokenRequests(server).length, server.requests.length], [1, 3]);
  server.account.expireAccess();
  await three();
  // The count runs on from the first round: three more calls added a single token request.
  assert.equal(tokenRequests(server).length, 2);
  server.account.revoke();
  // A revoked grant gives `expired`, where a missing record gives `sign_in`, and the server's own
  // code stays in the message.
  await assert.rejects(login.complete(PROVIDER, HELLO), { kind: "expired", message: /invalid_grant/ });
});

test("a call that is stopped during a refresh doesn't lose the new token", async () => {
  await using server = await startModelServer({ otherwise: { text: "Hi" } });
  const rows = new Map<string, CredentialRecord>([
    [KEY, { kind: "grant", payload: { ...server.account.grant(), expires: 0 } }],
  ]);
  const stop = new AbortController();
  const login = createSubscriptionLogin(recordsIn(rows), {
    settings: server.account.settings,
    // Aborts as soon as the first request settles. The grant has run out, so that is the token
    // request, and the stop falls in the middle of the refresh.
    fetch: (url, init) => fetch(url, init).finally(() => stop.abort()),
  });
  await assert.rejects(login.complete(PROVIDER, { ...HELLO, signal: stop.signal }), { name: "AbortError" });
  assert.equal((await login.complete(PROVIDER, HELLO)).text, "Hi");
  // The second call used the token that the stopped one had fetched. Had it been lost, there would
  // be two requests here.
  assert.equal(tokenRequests(server).length, 1);
});

test("a tool round keeps its reasoning, also on a model that the table doesn't have", async () => {
  const hold = new Hold();
  await using server = await startModelServer({
    answers: [
      { reasoning: "hm", text: hold.between("a", "b"), toolCalls: [{ name: "shop_find" }] },
      { text: "Found." },
    ],
  });
  const { login } = personAt(server, server.account.grant());
  // The server calls this tool `shop_find`, and the answer must give back the name as it is
  // written here.
  const tools = [{ name: "shop.find", description: "Finds." }];
  const request = {
    ...HELLO,
    model: "newer",
    tools,
    max_output_tokens: 50,
    temperature: 0.2,
    reasoning_effort: "high",
  };
  // `turn` keeps everything besides the text, and goes back whole in the assistant message of the
  // next request.
  const { text, ...turn } = await login.complete(PROVIDER, {
    ...request,
    // The server holds its text between "a" and "b" until a text delta arrives here. If deltas
    // came only with the finished answer, the call would wait forever.
    on_delta: ({ type }) => type === "text" && hold.release(),
  });
  assert.deepEqual([text, turn.tool_calls], ["ab", [{ id: "call_1", name: "shop.find", input: {} }]]);
  await login.complete(PROVIDER, {
    ...request,
    messages: [
      ...HELLO.messages,
      { role: "assistant", content: text, ...turn },
      { role: "tool", tool_call_id: "call_1", content: "1" },
    ],
  });
  const { body, content } = await server.received(2);
  assert.deepEqual(body.reasoning, { effort: "high", summary: "auto" });
  // None of the messages written above contains this text, so it travelled in `turn`.
  assert.match(content.toString(), /encrypted-/);
});

test("failures have the kind that tells the person what to do", async () => {
  await using server = await startModelServer();
  const { login } = personAt(server, server.account.grant());
  // Status 400 appears with two kinds, so the message counts as well. The 503 speaks of
  // refreshing, but must not be taken for an expired grant.
  const cases = [
    [429, "The usage limit has been reached", "rate_limited"],
    [400, "The 'x' model is not supported when using Codex with a ChatGPT account.", "model_unavailable"],
    [403, "no", "expired"],
    [400, "too long", "other"],
    [503, "please refresh the page", "other"],
  ] as const;
  for (const [status, message, kind] of cases) {
    server.answers.push({ status, message });
    await assert.rejects(login.complete(PROVIDER, HELLO), { kind, status });
  }
});

test("the account's own listing gives the facts of its visible models", async () => {
  const levels = [{ effort: "high" }, { effort: "unheard-of" }];
  const row = {
    slug: "a",
    display_name: "A",
    input_modalities: ["text"],
    context_window: 9,
    supported_reasoning_levels: levels,
  };
  // The hidden row is left out of the listing, and the effort "unheard-of" is dropped from the
  // visible one.
  await using server = await startModelServer({ models: [row, { slug: "b", visibility: "hide" }] });
  assert.deepEqual(await personAt(server, server.account.grant()).login.listModels(PROVIDER), {
    models: [{ id: "a", name: "A", vision: false, efforts: ["high"], context_window: 9 }],
  });
});

test("a search answers the cited pages, each once and with its line", async () => {
  // With a limit of 2, the first is dropped because it isn't http. The second loses its
  // `utm_source` mark, which makes the third the same page, and the earlier title and line stay.
  // The fourth takes the second place and the fifth is cut off.
  const citations = [
    { line: "Not a page.", url: "javascript:alert(1)" },
    { line: "Sells tents.", url: "https://a.example/?q=a%20b&utm_source=openai", title: "A" },
    { line: "Again.", url: "https://a.example/?q=a%20b" },
    { line: "Reviews tents.", url: "https://b.example/" },
    { line: "One too many.", url: "https://c.example/" },
  ];
  await using server = await startModelServer({ answers: [{ citations }] });
  const { login } = personAt(server, server.account.grant());
  const locale = { language: "de", market: "DE" };
  const search = { model: "gpt-5.5", query: "tents", maxResults: 2, locale, tool: { userLocation: true } };
  // The second page has no `title` key at all; the strict comparison would tell one set to
  // undefined from a missing one.
  assert.deepEqual((await login.nativeSearch(PROVIDER, search)).sources, [
    { url: "https://a.example/?q=a%20b", title: "A", snippet: "Sells tents." },
    { url: "https://b.example/", snippet: "Reviews tents." },
  ]);
  const { body, content } = await server.received(1);
  const user_location = { type: "approximate", country: "DE" };
  assert.deepEqual(body.tools, [{ type: "web_search", external_web_access: true, user_location }]);
  // The body is matched as raw JSON, where a line break is a backslash and an n.
  assert.match(
    content.toString(),
    /Search query: tents.*Search language: de; target market: DE\.\\nThen list up to 2 /,
  );
});

test("the client sees the records of its own scope, and no damaged grant", async () => {
  const store = piCredentialStore(
    recordsIn(
      new Map([
        ["other/x", { kind: "grant", payload: 1 }],
        [KEY, { kind: "grant", payload: { access: 1 } }],
      ]),
    ),
  );
  const key = { type: "api_key", key: "k", env: { A: "b" } } as const;
  assert.deepEqual(await store.modify("p", async () => key), key);
  // `other/x` is outside the scope and missing here. The damaged grant is still listed, because
  // `listRecords` gives only keys and kinds.
  assert.deepEqual(await store.list(), [
    { providerId: PROVIDER, type: "oauth" },
    { providerId: "p", type: "api_key" },
  ]);
  // Reading does look at the payload, and a number for `access` makes the grant count as absent.
  assert.equal(await store.read(PROVIDER), undefined);
});
