/*
 * Measures what the gateway adds to a plain read, and whether subscribing to the event stream
 * slows down as the log grows. `brand` supplies the identity, roles and log, and `reading` or
 * `subscribing` puts a server on top and returns a `Side`. `race` joins two sides into what a
 * measure prepares. Servers and connections are set up before any timing and stay open until both
 * sides are closed together.
 */
import { once } from "node:events";
import { Agent, createServer, get, type IncomingMessage } from "node:http";
import type { AddressInfo } from "node:net";
import { getRequestListener } from "@hono/node-server";
import * as api from "@plenvaro/api";
import { openStore, systemClock } from "@plenvaro/core";
import { createHalt, ModuleRegistry, SqliteEventLog } from "@plenvaro/kernel";
import { createRoleStore, loadBundledRoles, OWNER_ROLE_ID, ROLES_MIGRATIONS } from "@plenvaro/roles";
import { Hono } from "hono";
import type { Measure } from "../measure.ts";

const REQUESTS = 500;
const SUBSCRIPTIONS = 200;

/** A brand whose owner is signed in, with so many events in its log. */
function brand(events: number) {
  const identity = api.createSqliteIdentity({ store: openStore(api.IDENTITY_FILE, api.IDENTITY_MIGRATIONS) });
  const roles = createRoleStore({ store: openStore("roles.sqlite", ROLES_MIGRATIONS), roles: loadBundledRoles() });
  const person_id = identity.createPerson({ email: "owner@example.com", name: "Owner" }).id;
  const workspace_id = identity.createWorkspace({ name: "Brand", kind: "shared", owner_id: person_id }).id;
  const assignment = roles.assignments.create({
    person_id,
    workspace_id,
    role_id: OWNER_ROLE_ID,
    granted_by: person_id,
  });
  const eventLog = new SqliteEventLog();
  const event = { schema_version: 1, workspace_id, type: "run.started", correlation: { trace_id: "t" }, payload: {} };
  // The events differ in nothing that matters here, so two brands are told apart by the length of
  // their logs.
  for (let count = 0; count < events; count += 1) eventLog.append({ ...event, actor: { kind: "system", id: "bench" } });
  const deps: api.GatewayDeps = {
    identity,
    roles,
    eventLog,
    halt: createHalt(),
    modules: new ModuleRegistry(),
    clock: systemClock,
    startupWorkspaceId: workspace_id,
    // Fixed answers, so that looking up cards and activity adds no time of its own.
    isAboutCardOf: () => false,
    activity: () => ({ runs: 0 }),
    report: console.error,
    options: {},
  };
  const { token } = identity.issue("session", person_id, workspace_id, api.DEFAULT_SESSION_TTL);
  // Both routes of the first measure read through `readRow`, so the row costs each side the same
  // and the ratio shows the rest.
  return { deps, token, assignment_id: assignment.id, readRow: () => identity.getWorkspace(workspace_id) };
}

async function reading(app: Pick<Hono, "fetch"> | api.GatewayApp, headers: Record<string, string>) {
  // Both apps go through the same listener, which keeps the cost of adapting Node's requests
  // equal.
  const listener = getRequestListener((request) => app.fetch(request));
  const server = createServer((request, response) => void listener(request, response));
  // Port 0 lets the system choose a free port, which is known only once the server listens.
  await once(server.listen(0, "127.0.0.1"), "listening");
  const target = { host: "127.0.0.1", port: (server.address() as AddressInfo).port, path: "/v1/brand", headers };
  // Requests go one after another over a connection that is kept, so connecting is not timed again
  // for each.
  const agent = new Agent({ keepAlive: true });
  return {
    async run() {
      for (let count = 0; count < REQUESTS; count += 1) {
        const [response] = (await once(get({ ...target, agent }), "response")) as [IncomingMessage];
        // A refusal may come faster than a real read and would spoil the ratio unnoticed.
        if (response.statusCode !== 200) throw new Error(`The read was answered with ${response.statusCode}.`);
        // The body has to be read to its end before the agent can use the connection again.
        await once(response.resume(), "end");
      }
    },
    // The agent holds its connection open, so it is cut off here instead of waited for.
    close: () => server.close().closeAllConnections(),
  };
}

async function subscribing(events: number) {
  const { deps, token, assignment_id } = brand(events);
  const server = createServer();
  const stream = api.mountEventStream(server, deps);
  await once(server.listen(0, "127.0.0.1"), "listening");
  const url = `ws://127.0.0.1:${(server.address() as AddressInfo).port}/v1/ws`;
  // This constructor takes no headers, so the token travels as a second subprotocol behind a
  // prefix.
  const socket = new WebSocket(url, [api.WS_SUBPROTOCOL, api.WS_BEARER_PREFIX + token]);
  await once(socket, "open");
  return {
    async run() {
      for (let count = 0; count < SUBSCRIPTIONS; count += 1)
        socket.send(JSON.stringify({ op: "subscribe", assignment_id }));
      // Subscriptions are sent without waiting for answers. The run counts on a good one staying
      // silent and on messages being handled in order, so that the pong marks the end of all 200.
      socket.send(JSON.stringify({ op: "ping" }));
      // The listener is added in the same turn of the event loop as the sends, so no answer can
      // slip past it. If the first message is anything but a pong, the run fails.
      const [{ data }] = (await once(socket, "message")) as [{ data: string }];
      if (!data.includes("pong")) throw new Error(`Subscribing was answered with ${data}.`);
    },
    // The stream closes first, and the server is closed even if that fails.
    close: () => stream.close().finally(() => server.close()),
  };
}

function race(floor: Side, work: Side): ReturnType<Measure["prepare"]> {
  // The two `run` functions are passed on without their objects, so they must not use `this`.
  return { floor: floor.run, work: work.run, end: () => Promise.all([floor.close(), work.close()]) };
}

interface Side {
  run: () => Promise<void>;
  close: () => unknown;
}

export const measures: Measure[] = [
  {
    name: "a guarded read with an assignment, against a bare route that reads the same row",
    limit: 2.5,
    async prepare() {
      const { deps, token, assignment_id, readRow } = brand(0);
      const described = { operationId: "getBrand", summary: "", tag: "", returns: "" };
      const guarded = api.route(
        { ...described, method: "get", path: "/v1/brand", auth: "bearer", assignment: true, authz: api.READ_OWN_CARDS },
        (context) => api.ok(context, readRow()),
      );
      const idempotency = new api.SqliteIdempotencyStore(openStore(api.IDEMPOTENCY_FILE, api.IDEMPOTENCY_MIGRATIONS));
      const gateway = api.createGateway({ deps, routes: [guarded], idempotency, trace: api.createAsyncTraceScope() });
      const bare = new Hono().get("/v1/brand", (context) => context.json({ data: readRow() }));
      const headers = { Authorization: `Bearer ${token}`, "X-Assignment": assignment_id };
      // The bare route checks nothing and so gets no headers.
      return race(await reading(bare, {}), await reading(gateway, headers));
    },
  },
  {
    name: "subscribing, with 200,000 events against 2,000",
    limit: 2,
    // Work that grew in step with the log would come out near 100, since one log is a hundred
    // times the other. The limit of 2 leaves room only for noise and slight growth.
    prepare: async () => race(await subscribing(2_000), await subscribing(200_000)),
  },
];
