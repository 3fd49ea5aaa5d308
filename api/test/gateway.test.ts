/*
 * Sends real HTTP requests through a gateway and checks what happens around a handler: finding the
 * caller, checking origin and assignment, reading the body, choosing the route, and turning what
 * is thrown into an answer. Each test passes its own small routes to startGateway. Those made by
 * whoAmI answer with the actor they resolved, so the response shows who the server took the caller
 * for.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { setImmediate } from "node:timers/promises";
import { SqlDriverError } from "@plenvaro/core";
import { KernelError } from "@plenvaro/kernel";
import { z } from "zod";
import { ApiError, body, collectRoutes, ok, param, readCookie, resolveActor, route } from "../src/index.ts";
import { declare, startGateway } from "./gateway-kit.ts";

const whoAmI = (request: string, more = {}) =>
  route(declare(request, more), (context, deps) => ok(context, resolveActor(context, deps)));

test("a credential comes from the header, else from the cookie, and holds in one workspace", async (t) => {
  const { call, owner, member, workspace, clock } = await startGateway(t, [whoAmI("GET /v1/who")]);
  const Cookie = `a=1; plenvaro_session=${member.token}`;
  const missing = "缺少 Authorization: Bearer <token> 或会话 cookie";
  // Each row is headers, status, then the error message or the person's id. A blank header counts
  // as absent, so the cookie serves, and an undecodable cookie (%zz) counts as no credential. A
  // wrong Authorization is refused although the cookie beside it is good: once a credential is in
  // the header, there is no falling back.
  const cases: [Record<string, string>, number, string][] = [
    [{}, 401, missing],
    [{ Cookie: "plenvaro_session=%zz" }, 401, missing],
    [{ Cookie }, 200, member.id],
    [{ Cookie, Authorization: " " }, 200, member.id],
    [{ Cookie, Authorization: owner.token }, 200, owner.id],
    [{ Cookie, Authorization: "Bearer sess_wrong" }, 401, "凭据无效或已过期"],
    [{ Cookie, "X-Workspace": " " }, 200, member.id],
    [{ Cookie, "X-Workspace": workspace }, 200, member.id],
    [{ Cookie, "X-Workspace": "ws_other" }, 403, "凭据不属于 X-Workspace 指定的工作区"],
  ];
  for (const [headers, ...expected] of cases) {
    const { status, data, error } = await call("GET /v1/who", headers);
    assert.deepEqual([status, error?.message ?? data.person_id], expected, JSON.stringify(headers));
  }
  // The session was issued at START with the default lifetime, so this holds while that lifetime
  // is at most 12 hours.
  clock.advance(12 * 3_600_000);
  assert.equal((await call("GET /v1/who", { Cookie })).status, 401);
  assert.deepEqual([readCookie("a=1; sid=x%20y", "sid"), readCookie("sid", "sid")], ["x y", undefined]);
});

test("only the server's own pages write with its cookie", async (t) => {
  const routes = [whoAmI("POST /v1/who"), whoAmI("GET /v1/who")];
  const { call, owner, url } = await startGateway(t, routes, { serverUrl: "https://team.example.com/" });
  const Cookie = `plenvaro_session=${owner.token}`;
  for (const Origin of [url, "https://team.example.com"]) {
    assert.equal((await call("POST /v1/who", { Cookie, Origin })).status, 200, Origin);
  }
  // These differ from an own origin by port, by scheme or entirely. Browsers send "null" for an
  // opaque origin. An empty value is refused as well, unlike a missing header, which passes below.
  for (const Origin of ["http://127.0.0.1:1", "http://team.example.com", "https://evil.example", "null", ""]) {
    assert.equal((await call("POST /v1/who", { Cookie, Origin })).status, 403, Origin);
    // Origin matters for a write by cookie. Reading passes, and so does a write with an
    // Authorization header, which a browser doesn't attach by itself as it does a cookie.
    assert.equal((await call("GET /v1/who", { Cookie, Origin })).status, 200);
    assert.equal((await call("POST /v1/who", { ...owner.headers, Origin })).status, 200);
  }
  assert.equal((await call("POST /v1/who", { Cookie })).status, 200);
});

test("an assignment must be live, the caller's own and of this brand, and then the policy decides", async (t) => {
  const authz = { domain: "policy", op: "write", range: "workspace", sensitivity: "internal" } as const;
  const { call, owner, member, roles, hire, addBrand } = await startGateway(t, [
    whoAmI("GET /v1/who"),
    route(
      declare("GET /v1/policy/:id", { authz, authzBypass: (context) => param(context, "id") === "mine" }),
      (context) => ok(context, {}),
    ),
  ]);
  // This assignment and the next are the owner's own, since hire returns the founder for this
  // name. That leaves revocation and the other brand as the reasons for refusal.
  const revoked = hire("owner", "common.member").assignment;
  roles.assignments.revoke(revoked);
  const elsewhere = hire("owner", "common.owner", addBrand("Second")).assignment;
  for (const path of ["/v1/who", "/v1/policy/mine"]) {
    // "__proto__" would find something in a plain object used as a lookup table, yet must count as
    // unknown. The bypassed path refuses all four too: authzBypass skips the policy, not the check
    // of the assignment.
    for (const id of [member.assignment, revoked, elsewhere, "__proto__"]) {
      const { status, error } = await call(`GET ${path}`, { ...owner.headers, "X-Assignment": id });
      assert.deepEqual([status, error?.message], [403, "X-Assignment 不属于当前主体或已撤销"]);
    }
  }
  assert.equal((await call("GET /v1/who", owner.headers)).data.role_id, "common.owner");
  // The policy judges by an assignment, so a valid token without one gives 400, not 403.
  assert.equal((await call("GET /v1/policy/all", { Authorization: owner.token })).status, 400);
  assert.equal((await call("GET /v1/policy/all", owner.headers)).status, 200);
  assert.equal((await call("GET /v1/policy/all", member.headers)).status, 403);
  assert.equal((await call("GET /v1/policy/mine", member.headers)).status, 200);
});

test("whatever is thrown becomes the failure envelope, and an unforeseen cause stays in the server", async (t) => {
  const [boom, diskFull] = [new Error("boom"), new SqlDriverError("/home/ann/txn.sqlite is full", "backend_error")];
  // Each row is the thrown value, then status, code and message. A plain object is recognised by a
  // known code alone, and without a message the code serves as one. Plain objects inherit
  // "constructor", so a lookup that follows the prototype would take it for a known code. The
  // driver error carries a file path, which the answer must not show.
  const cases: [unknown, number, string, string?][] = [
    [boom, 500, "internal", "internal error"],
    [null, 500, "internal", "internal error"],
    [{ code: "constructor" }, 500, "internal", "internal error"],
    [{ code: "not_found" }, 404, "not_found", "not_found"],
    [new KernelError("conflict", "taken", { details: [1] }), 409, "conflict", "taken"],
    [new ApiError("budget_exhausted", "no credits", { status: 402 }), 402, "budget_exhausted", "no credits"],
    [new ApiError("rate_limited", "later", { headers: { "Retry-After": "30" } }), 429, "rate_limited", "later"],
    [diskFull, 503, "backend_error", "存储现在读写不了，详情在服务日志里"],
  ];
  const { call, owner, reported } = await startGateway(t, [
    route(declare("GET /v1/fail/:index"), (context) => {
      throw cases[Number(param(context, "index"))]?.[0];
    }),
  ]);
  for (const [index, [, ...expected]] of cases.entries()) {
    const { status, error, headers } = await call(`GET /v1/fail/${index}`, owner.headers);
    assert.deepEqual([status, error?.code, error?.message], expected);
    assert.equal(error?.trace_id, headers.get("X-Trace-Id"));
    assert.deepEqual(error?.details, status === 409 ? [1] : undefined);
    assert.equal(headers.get("Retry-After"), status === 429 ? "30" : null);
  }
  // The three internal errors and the storage failure are reported, as the thrown values
  // themselves and in order. The refusals with a known code are not.
  assert.deepEqual(reported, [boom, null, { code: "constructor" }, diskFull]);
  assert.equal((await call("GET /v1/nothing-here")).error?.code, "not_found");
});

test("a request's trace id follows what it starts, and is on a response that the handler built itself", async (t) => {
  const gateway = await startGateway(t, [
    route(declare("GET /v1/trace", { auth: "public" }), async (): Promise<Response> => {
      // Waiting for a turn of the event loop lets the two requests interleave, so an id kept in a
      // plain variable could be overwritten by the other request.
      await setImmediate();
      return Response.json({ data: { seen: gateway.trace.current() } });
    }),
  ]);
  const answers = await Promise.all([gateway.call("GET /v1/trace"), gateway.call("GET /v1/trace")]);
  for (const { data, headers } of answers) assert.equal(data.seen, headers.get("X-Trace-Id"));
  assert.notEqual(answers[0].data.seen, answers[1].data.seen);
});

test("a body is checked whole, and refused past its size or depth", async (t) => {
  const schema = z.object({ items: z.array(z.object({ name: z.string() })), note: z.json().default("none") });
  const reading = (request: string, more = {}) =>
    route(declare(request, more), async (context) => ok(context, { note: typeof (await body(context, schema)).note }));
  const routes = [reading("POST /v1/small"), reading("POST /v1/large", { maxBodyBytes: 3_000_000 })];
  const { call, owner } = await startGateway(t, routes);
  const post = (sent: unknown, path = "small") => call(`POST /v1/${path}`, owner.headers, sent);
  const pathsOf = async (sent: unknown) =>
    ((await post(sent)).error?.details as { path: string }[] | undefined)?.map(({ path }) => path);

  // A blank body counts as an object without fields, so items is missing rather than the JSON
  // broken. The text null, further down, does parse but fails at the root, whose path is empty.
  assert.deepEqual(await pathsOf("   "), ["items"]);
  assert.deepEqual(await pathsOf({ items: [{ name: 1 }, {}] }), ["items.0.name", "items.1.name"]);
  assert.deepEqual(await pathsOf("null"), [""]);
  assert.equal((await post("{")).error?.message, "请求体不是合法 JSON");
  assert.deepEqual((await post({ items: [] })).data, { note: "string" });

  // 40,000 brackets are about 40 KB, far below the size limit, so it is the depth that is refused.
  const deep = `{"items":[],"note":${"[".repeat(20_000)}${"]".repeat(20_000)}}`;
  assert.match((await post(deep)).error?.message ?? "", /嵌套太深/);
  // These 500 brackets are inside a string, behind an escaped backslash and quote. They add no
  // depth, so a depth count has to follow strings and escapes.
  assert.equal((await post({ items: [], note: '\\"['.repeat(500) })).status, 200);

  // The 1,048,576 characters of note and the 22 around them just exceed 1 MB, and stay below the
  // 3,000,000 bytes of the large route.
  const large = JSON.stringify({ items: [], note: "x".repeat(1024 * 1024) });
  // A string is sent with its length, a stream without one, so the limit must also hold while
  // reading. Each form is a function because a stream can be read just once.
  for (const form of [() => large, () => new Blob([large]).stream()]) {
    const { status, error } = await post(form());
    assert.deepEqual([status, error?.message], [400, "请求体太大了（最多 1 MB）"]);
    assert.equal((await post(form(), "large")).status, 200);
    // Without credentials the answer is 401, not the complaint about size.
    assert.equal((await call("POST /v1/small", {}, form())).status, 401);
  }
});

test("a fixed segment wins over a parameter, and no route is claimed twice", async (t) => {
  const fixed = route(declare("GET /v1/cards/past"), (context) => ok(context, { past: true }));
  // The parameter route is registered first, so the fixed one doesn't win by order.
  const { call, owner } = await startGateway(t, [whoAmI("GET /v1/cards/:id"), fixed]);
  assert.deepEqual((await call("GET /v1/cards/past", owner.headers)).data, { past: true });
  // The first has the same path apart from the parameter's name. The second has a path of its own,
  // but the operationId that declare gives the cards route.
  for (const second of [whoAmI("GET /v1/cards/:card"), whoAmI("GET /v1/other", { operationId: "GETv1cardsid" })]) {
    assert.throws(() => collectRoutes([whoAmI("GET /v1/cards/:id"), second]), /claimed twice/);
  }
});

test("the listing has every operation's parameters, body and security, and its references lead somewhere", async (t) => {
  const declared = { assignment: true, scopes: ["a", "b"], body: z.object({ value: z.json() }) };
  const { url } = await startGateway(t, [whoAmI("PUT /v1/things/:id", declared)]);
  const text = await (await fetch(`${url}/openapi.json`)).text();
  type Operation = { summary: string; security: object[]; parameters: { name: string }[]; requestBody?: object };
  const document = JSON.parse(text) as { paths: Record<string, Record<string, Operation>> };
  const put = document.paths["/v1/things/{id}"]?.put;
  assert.equal(put?.summary, "S（需要动作：a / b）");
  assert.deepEqual(
    put.parameters.map(({ name }) => name),
    ["id", "X-Assignment"],
  );
  assert.ok(put.requestBody);

  // An empty security list means that no credentials are needed. The full list is compared, so a
  // further public route among the server's own fails here until it is added.
  const open = Object.entries(document.paths).flatMap(([path, operations]) =>
    Object.entries(operations).flatMap(([method, { security }]) => (security.length === 0 ? `${method} ${path}` : [])),
  );
  const signIn = ["browser-link", "session", "setup-code", "verify"].map((step) => `post /v1/auth/${step}`);
  assert.deepEqual(open.sort(), ["get /v1/health", "get /v1/ws", ...signIn]);
  for (const [, pointer = ""] of text.matchAll(/"\$ref":"#\/([^"]*)"/g)) {
    // Walks the pointer from the document's root. Object(value) turns a missing step into an empty
    // object, so a broken reference ends as undefined and fails the assertion with its pointer,
    // instead of throwing on the way.
    const target = pointer.split("/").reduce<unknown>((value, key) => Reflect.get(Object(value), key), document);
    assert.ok(target, pointer);
  }
});
