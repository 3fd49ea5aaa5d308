/*
 * Tests the client of the runtime from the outgoing request to the error that a caller sees. The
 * first tests cover how a request is built and how different answers are brought into one
 * envelope. The next ones run the client on a scripted `fetch`, so that retries can be counted
 * without a server. The last ones follow a status or a thrown error through the mapping to an
 * adapter code and message.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { failureOf, fromStatus, mapRuntimeError, toAdapterError } from "../src/adapter/map-error.ts";
import { RuntimeActionClient, sleepOrAbort } from "../src/client/action-client.ts";
import { ConnectorError, isRetryable, toConnectorError } from "../src/client/connector-error.ts";
import { parseBody } from "../src/client/envelope.ts";
import { loopbackOrigin } from "../src/client/loopback.ts";
import { buildOpenSpec } from "../src/client/request-spec.ts";
import { withServiceNamespaces } from "../src/client/service-namespaces.ts";

/**
 * One retry is allowed, which is what the retry test below counts on. The `/oc` in the address
 * shows that a base path is kept in front of the request's own path.
 */
const CONFIG = { baseUrl: "http://127.0.0.1:1/oc", adminToken: "admin", maxRetries: 1, timeoutMs: 1000 };

test("a request carries its token, its connection and its query, and no unsafe header", () => {
  // The list becomes a repeated name and the undefined value is left out, which gives
  // `service=a&service=b&page=2`.
  const query = { service: ["a", "b"], page: "2", none: undefined };
  const { url, headers } = buildOpenSpec(CONFIG, "GET", "/v1/x", { query, admin: true, connectionName: "conn_1" });
  assert.equal(url, "http://127.0.0.1:1/oc/v1/x?service=a&service=b&page=2");
  assert.partialDeepStrictEqual(headers, { authorization: "Bearer admin", "x-revev-connector-alias": "conn_1" });
  assert.equal(buildOpenSpec(CONFIG, "GET", "/v1/x").headers.authorization, undefined);
  // A line break in the name would begin a second header, so the name is refused before there is a
  // request.
  assert.throws(() => buildOpenSpec(CONFIG, "GET", "/v1/x", { connectionName: "a\r\nx: y" }), {
    code: "client_invalid_request",
  });
});

test("every answer becomes one shape", async () => {
  // A body that already has `success` is kept as it is; other JSON is wrapped according to its
  // status. An error without a message keeps its whole body as `data`, so that nothing it said is
  // lost.
  const cases: [status: number, body: string, envelope: unknown][] = [
    [200, "", undefined],
    [200, "plain", { success: true, data: "plain" }],
    [502, "<html>", { success: false, message: "<html>", data: null }],
    [200, '{"rows":[]}', { success: true, data: { rows: [] } }],
    [200, '{"success":true,"data":1}', { success: true, data: 1 }],
    [404, '{"error":{"code":"x","message":"m"}}', { success: false, message: "m", errorCode: "x", data: null }],
    [404, '{"error":{"code":"x"}}', { success: false, data: { error: { code: "x" } } }],
    [
      502,
      '{"errorCode":"x","errorMessage":"m","executionId":"e"}',
      { success: false, message: "m", errorCode: "x", data: null, meta: { executionId: "e" } },
    ],
  ];
  for (const [status, body, envelope] of cases) {
    assert.deepEqual(await parseBody(new Response(body, { status })), envelope, body);
  }
});

test("reads are tried again, and a write never is", async () => {
  const answer = { success: true, data: "done" };
  // Answers the first request with the first step, the second with the second, and so on. `asked`
  // grows before the lookup, hence the `- 1`; a request beyond the steps fails.
  const clientWith = (...steps: (() => Response)[]) => {
    const asked: unknown[] = [];
    const client = new RuntimeActionClient(CONFIG, async (_url, init) => {
      asked.push(init?.method);
      return (steps[asked.length - 1] ?? assert.fail("one request too many"))();
    });
    return { client, asked };
  };
  // A `fetch` that gets no answer rejects with a `TypeError`, unlike `failed` below, which is an
  // answer with an error status.
  const lost = (): never => {
    throw new TypeError("fetch failed");
  };
  const failed = () => Response.json({ error: { code: "provider_error", message: "m" } }, { status: 502 });

  for (const step of [lost, failed]) {
    const reading = clientWith(step, () => Response.json(answer));
    assert.equal(await reading.client.execute("a.read", {}), "done");
    // Even an idempotency key doesn't get a write sent again.
    const writing = clientWith(step);
    await assert.rejects(writing.client.execute("a.write", {}, { idempotencyKey: "k" }), ConnectorError);
    // The count is checked as well, since the failure of an unexpected second request could itself
    // be wrapped as a failed request.
    assert.equal(writing.asked.length, 1);
  }
  // The code outweighs the status here: a request that the client itself refused stays refused,
  // although a 500 alone might look passing.
  assert.equal(isRetryable(new ConnectorError("m", { code: "client_invalid_request", status: 500 })), false);
  assert.equal(isRetryable(new Error("m")), false);
});

test("a wait ends with its signal, and without a failure", async () => {
  const waited: number[] = [];
  const pause = async (ms: number) => void waited.push(ms);
  // The signal is aborted before the wait begins, so the pause must not even be started.
  await sleepOrAbort(5, pause, AbortSignal.abort());
  assert.deepEqual(waited, []);
  const controller = new AbortController();
  // This pause never ends, so the abort alone can settle the wait. A rejection would fail the test
  // at the `await`.
  const waiting = sleepOrAbort(5, () => new Promise(() => {}), controller.signal);
  controller.abort();
  await waiting;
});

test("a service's actions are called by their names, and nothing takes it for a promise", async () => {
  const client = { own: 1, execute: async (id: string, input: unknown, options: number) => [id, input, options] };
  const named = withServiceNamespaces(client);
  // Resolving a promise looks for a `then` on the value. If that name gave a callable like an
  // action does, it would be called and the promise might never settle.
  assert.equal(await Promise.resolve(named), named);
  assert.equal(named.own, 1);
  assert.deepEqual(await named.gmail?.send_message?.({ raw: "x" }, 7), ["gmail.send_message", { raw: "x" }, 7]);
});

test("every failure gets the code that callers route on", () => {
  // 418 stands for a client error without a rule of its own and falls to `internal`, while 504 is
  // told apart from 500 as a timeout.
  const codes = [400, 401, 402, 403, 404, 405, 408, 409, 413, 418, 422, 429, 500, 504, 0].map(fromStatus);
  assert.deepEqual(codes, [
    "invalid_input",
    "unauthenticated",
    "provider_error",
    "forbidden",
    "not_found",
    "not_implemented",
    "timeout",
    "idempotency_conflict",
    "invalid_input",
    "internal",
    "invalid_input",
    "rate_limited",
    "provider_error",
    "timeout",
    "provider_unavailable",
  ]);
  // A known code gets a message of the adapter's own, and the runtime's words move to the details.
  const told = mapRuntimeError({ status: 401, errorCode: "reauth_required", message: "invalid_grant" });
  assert.match(told.message, /重新授权/);
  assert.deepEqual(told.details, {
    http_status: 401,
    runtime_error_code: "reauth_required",
    runtime_message: "invalid_grant",
  });
  // An unknown code keeps the runtime's message, and its data is passed on as `runtime_details`.
  const untold = mapRuntimeError(failureOf(500, { errorCode: "odd", message: "Odd.", data: { a: 1 } }));
  assert.deepEqual([untold.message, untold.details?.runtime_details], ["Odd.", { a: 1 }]);
  assert.equal(mapRuntimeError(failureOf(503, undefined)).message, "RevevConnector 失败：503");
  assert.equal(toAdapterError(toConnectorError(undefined, 429, "a.b")).code, "rate_limited");
  assert.equal(toAdapterError(new DOMException("stopped", "AbortError")).message, "RevevConnector 请求超时：stopped");
});

test("only this computer's plain addresses are its own", () => {
  // Port 80 is the default for `http`, so the origin leaves it out.
  assert.equal(loopbackOrigin("http://[::1]:80/x"), "http://[::1]");
  // These fail for their scheme, for credentials in the address, for a host on another network and
  // for not being an address.
  for (const other of ["https://localhost", "http://a:b@localhost", "http://10.0.0.1", "no address"]) {
    assert.equal(loopbackOrigin(other), undefined, other);
  }
});
