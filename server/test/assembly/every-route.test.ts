/*
 * Reads the server's own OpenAPI document and sends requests to each operation it lists, so a new
 * route is covered as soon as it is described there. A server started at load time supplies the
 * list, and is also the one tried without a credential. For the junk, the operations are cut into
 * shares of 25, each a test with a fresh server and owner; attemptsAt builds the requests, send
 * makes them, and the test judges the answers.
 */
import assert from "node:assert/strict";
import { after, test } from "node:test";
import { dataOf, sample, startTestServer, type Client } from "../../src/testing/index.ts";

interface Operation {
  method: string;
  path: string;
  parameters?: { name: string; in: string }[];
  requestBody?: { content: Record<string, { schema: { properties?: object } } | undefined> };
  security: unknown[];
}

interface Attempt {
  path: string;
  body?: string | undefined;
}

/**
 * Depth matters here, not size: 20,000 arrays inside one another, to catch code that recurses once
 * per level.
 */
const NESTED = "[".repeat(20_000) + "]".repeat(20_000);
const JUNK_TEXTS = ["__proto__", "constructor", "%00", "%zz", "1e99", "-1", "null", "x".repeat(3_000)];
/**
 * JSON text, pasted into bodies as it stands. Built with JSON.stringify instead, 1e99 would be
 * spelt otherwise and the __proto__ key would be lost.
 */
const JUNK_VALUES = [
  '"__proto__"',
  '"\\u0000"',
  '"\\ud800"',
  '""',
  "1e99",
  "-1",
  "null",
  "true",
  "[null]",
  '{"__proto__":{"a":1}}',
  NESTED,
];
/** No answer comes near it. It ends a request that would never be answered. */
const PATIENCE_MS = 60_000;
/** So that no test comes near its time limit on a loaded machine, however many routes there are. */
const OPERATIONS_PER_TEST = 25;
/** They answer 501 or 503, since this server lacks what they need: a pin list that names the driver, a linked brand. */
const UNAVAILABLE = new Set([
  "POST /v1/computer-use/install",
  "POST /v1/cloud/search/serp",
  "POST /v1/cloud/search/ai-answers",
  "GET /v1/connections/requests/{id}",
  "PUT /v1/connections/oauth-clients/{service}",
]);

async function operationsOf(client: Client): Promise<Operation[]> {
  const { paths } = (await (await client.fetch("/openapi.json")).json()) as {
    paths: Record<string, Record<string, Operation>>;
  };
  return Object.entries(paths).flatMap(([path, methods]) =>
    Object.entries(methods).map(([method, operation]) => ({ ...operation, method: method.toUpperCase(), path })),
  );
}

/** Junk for each id, query value and member of the body. The ids that exist take it past the first lookup. */
function attemptsAt({ path, parameters = [], requestBody }: Operation, knownIds: string[]): Attempt[] {
  const withId = (id: string): string => path.replaceAll(/\{[^}]+\}/g, id);
  // A path without placeholders comes out the same for each id, and the set keeps it from being
  // sent that often.
  const paths = [...new Set(knownIds.map(withId))];
  const queries = parameters
    .filter((parameter) => parameter.in === "query")
    .flatMap(({ name }) => JUNK_TEXTS.map((text) => `?${name}=${text}`));
  const members = Object.keys(requestBody?.content["application/json"]?.schema.properties ?? {});
  // For members a and b and the value null this gives {"a":null,"b":null}, {"a":null} and
  // {"b":null}: wrong together, then one by one, since the first bad member may hide how the next
  // is handled.
  const objects = JUNK_VALUES.flatMap((value) =>
    [members, ...members.map((name) => [name])].map((names) => `{${names.map((name) => `"${name}":${value}`).join()}}`),
  );
  const bodies = requestBody ? ["", "{", ...JUNK_VALUES, ...objects] : [];
  const body = requestBody && "{}";
  return [
    ...[...new Set(JUNK_TEXTS.map(withId)), ...paths].map((target) => ({ path: target, body })),
    ...paths.flatMap((target) => queries.map((query) => ({ path: target + query, body }))),
    ...paths.flatMap((target) => bodies.map((junk) => ({ path: target, body: junk }))),
  ];
}

async function send(client: Client, method: string, { path, body }: Attempt) {
  const headers = { "content-type": "application/json" };
  const response = await client.fetch(path, {
    method,
    headers,
    body: body ?? null,
    signal: AbortSignal.timeout(PATIENCE_MS),
  });
  const text = await response.text();
  // Cut to 200 characters, or NESTED would bury the message.
  return { status: response.status, text, told: `${method} ${path.slice(0, 200)} ${body?.slice(0, 200)}: ${text}` };
}

const { stranger } = await startTestServer({ after }, { features: [sample] });
const operations = await operationsOf(stranger);

test("without a credential, every operation that isn't public answers 401 before anything else", async () => {
  const open = operations.filter(({ security }) => security.length === 0);
  // Without a lower bound, a list that came back empty would pass the loop unseen.
  assert.ok(operations.length - open.length >= 30);
  for (const operation of operations) {
    // Both the id and the body are broken, so a route that looked at either before the credential
    // would answer something other than 401.
    const attempt = { path: operation.path.replaceAll(/\{[^}]+\}/g, "%00"), body: operation.requestBody && "{" };
    const { status, told } = await send(stranger, operation.method, attempt);
    assert.ok(open.includes(operation) ? status < 500 : status === 401, told);
  }
});

/**
 * Ending the owner's session would turn the answers after it into 401, which pass as below 500.
 */
const keepingSession = operations.filter(({ method, path }) => method !== "DELETE" || path !== "/v1/auth/session");
for (let first = 0; first < keepingSession.length; first += OPERATIONS_PER_TEST) {
  const share = keepingSession.slice(first, first + OPERATIONS_PER_TEST);

  test(`no junk from the owner makes an operation fail, or show a trace: from ${share[0]?.path}`, async (t) => {
    const server = await startTestServer(t, { features: [sample] });
    const { owner, inside } = server;
    const card = await dataOf(owner.post<{ id: string }>("/v1/sample/drafts"));
    const { change } = await dataOf(owner.post<{ change: { id: string } }>("/v1/sample/changes"));
    const organizationIds = inside.identity.listOrganizations().map(({ id }) => id);
    const knownIds = [card.id, change.id, owner.workspace_id, ...organizationIds];

    for (const operation of share) {
      const { method, path } = operation;
      for (const attempt of attemptsAt(operation, knownIds)) {
        const { status, text, told } = await send(owner, method, attempt);
        assert.ok(status < 500 || ([501, 503].includes(status) && UNAVAILABLE.has(`${method} ${path}`)), told);
        assert.doesNotMatch(text, /\.ts:\d+/, told);
      }
    }
    // Shows that the owner was still signed in, so the junk got past the credential check.
    assert.equal((await owner.get("/v1/me")).status, 200);
    assert.deepEqual(server.reports, []);
    // Had the junk {"__proto__":{"a":1}} been merged into an object carelessly, a plain object
    // would now have a.
    assert.equal(Reflect.get({}, "a"), undefined);
  });
}
