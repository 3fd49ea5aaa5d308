/*
 * Builds what the tests run against: an identity store on a clock that moves when told to, a brand
 * with two people, and a real HTTP server in front of them. startGateway builds on
 * brandWithPeople, which builds on openIdentity, and hands their parts back, so a test can send a
 * request through call and then look at the same clock, stores and reported errors that the
 * gateway used. The server is closed through the test context.
 */
import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import type { TestContext } from "node:test";
import { getRequestListener } from "@hono/node-server";
import type { EventInput } from "@plenvaro/contracts";
import { openStore } from "@plenvaro/core";
import { createHalt, FixedClock, SqliteEventLog, type ModuleHealth } from "@plenvaro/kernel";
import { createRoleStore, loadBundledRoles, ROLES_MIGRATIONS } from "@plenvaro/roles";
import * as api from "../src/index.ts";
import { serverRoutes } from "../src/routes/server.ts";

export const SESSION_KEY = "the shell's key";
export const START = "2026-03-01T08:00:00.000Z";

/**
 * Status and headers come from the response itself, data and error from its JSON body. The type
 * shows data as present even on a failure, so look at error first.
 */
export interface Answer {
  status: number;
  headers: Headers;
  data: Record<string, unknown>;
  error: { code: string; message: string; details?: unknown; trace_id: string } | undefined;
}

export function openIdentity() {
  const clock = new FixedClock(START);
  const store = openStore(api.IDENTITY_FILE, api.IDENTITY_MIGRATIONS);
  return { clock, store, identity: api.createSqliteIdentity({ store, clock }) };
}

/** A brand with its owner and one member, over real stores in memory. */
export function brandWithPeople(options: api.GatewayOptions = {}) {
  const { clock, identity } = openIdentity();
  const roles = createRoleStore({ store: openStore("roles.sqlite", ROLES_MIGRATIONS), roles: loadBundledRoles() });
  const founder = identity.createPerson({ email: "owner@example.com", name: "owner" });
  const addBrand = (name: string) => identity.createWorkspace({ name, kind: "shared", owner_id: founder.id }).id;
  const workspace = addBrand("First");

  // Gives a person an assignment and a session in one workspace. createPerson returns the existing
  // person for a known address, so hire("owner", ...) yields the founder again with a further
  // assignment, even in a second brand.
  function hire(name: string, role_id: string, workspace_id = workspace) {
    const { id: person_id } = identity.createPerson({ email: `${name}@example.com`, name });
    // The founder became a member by creating the workspace, and addMember refuses a second
    // membership as a conflict.
    if (person_id !== founder.id) identity.addMember({ workspace_id, person_id, role: "member", ranges: [] });
    const assignment = roles.assignments.create({ person_id, workspace_id, role_id, granted_by: founder.id }).id;
    const { token } = identity.issue("session", person_id, workspace_id, api.DEFAULT_SESSION_TTL);
    const headers = { Authorization: `Bearer ${token}`, "X-Assignment": assignment };
    return { id: person_id, assignment, token, headers };
  }

  const reported: unknown[] = [];
  // health returns this very array, so a test changes the reported health by pushing to it.
  const modules: ModuleHealth[] = [];
  const deps: api.GatewayDeps = {
    identity,
    roles,
    clock,
    eventLog: new SqliteEventLog({ clock }),
    halt: createHalt(),
    modules: { health: () => modules },
    startupWorkspaceId: workspace,
    isAboutCardOf: (event, person_id) => event.subject?.id === `card of ${person_id}`,
    activity: () => ({ runs: 0 }),
    report: (_what, error) => reported.push(error),
    options: { sessionKey: SESSION_KEY, sessionOwnerEmail: () => founder.email, ...options },
  };
  const emit = (type: string, more: Partial<EventInput> = {}) =>
    deps.eventLog.append({
      schema_version: 1,
      workspace_id: workspace,
      type,
      actor: { kind: "system", id: "test" },
      correlation: { trace_id: "trc_1" },
      payload: {},
      ...more,
    });
  const [owner, member] = [hire("owner", "common.owner"), hire("member", "common.member")];
  return { deps, clock, identity, roles, workspace, owner, member, reported, modules, addBrand, hire, emit };
}

/** The same behind the gateway, on a port of its own. */
export async function startGateway(t: TestContext, more: api.Route[] = [], options?: api.GatewayOptions) {
  const routes = [...api.healthRoutes(), ...serverRoutes(), ...more];
  const brand = brandWithPeople(options);
  const responses = openStore(api.IDEMPOTENCY_FILE, api.IDEMPOTENCY_MIGRATIONS, { atRestKey: Buffer.alloc(32, 7) });
  const trace = api.createAsyncTraceScope();
  const idempotency = new api.SqliteIdempotencyStore(responses);
  const requests = new api.IdempotentRequests(idempotency, brand.deps);
  const listener = getRequestListener(api.createGateway({ deps: brand.deps, routes, requests, trace }).fetch);
  const server = createServer({ shouldUpgradeCallback: api.isEventStreamUpgrade }, (request, response) => {
    void listener(request, response);
  });
  const stream = api.mountEventStream(server, brand.deps);
  // Port 0 lets the system pick a free port, which address() can tell only once the server is
  // listening.
  await once(server.listen(0, "127.0.0.1"), "listening");
  // closeAllConnections doesn't reach upgraded sockets, so the event stream has to close its own.
  // It does end the idle connections that fetch keeps alive, which could otherwise hold the server
  // open.
  t.after(async () => {
    await stream.close();
    server.close().closeAllConnections();
  });
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;

  /** `request` is a method and a path. Text and streams are sent as they are, anything else as JSON. */
  async function call(request: string, headers: Record<string, string> = {}, sent?: unknown): Promise<Answer> {
    const [method = "", path] = request.split(" ");
    // JSON.stringify(undefined) is undefined, so a call without a third argument has no body. A
    // string goes out raw, which lets a test send broken JSON such as "{".
    const body = typeof sent === "string" || sent instanceof ReadableStream ? sent : JSON.stringify(sent);
    const response = await fetch(`${url}${path}`, { method, headers, body, duplex: "half" });
    const { data, error } = (await response.json()) as Answer;
    return { status: response.status, headers: response.headers, data, error };
  }

  return { ...brand, url, call, trace, stream, responses };
}

/**
 * The operationId is the request without its non-word characters: "GET /v1/cards/:id" gives
 * "GETv1cardsid". Since more is spread last, it can replace any of these values.
 */
export function declare(request: string, more: Partial<api.RouteDeclaration> = {}): api.RouteDeclaration {
  const [method = "", path = ""] = request.split(" ");
  const described = { operationId: request.replaceAll(/\W/g, ""), summary: "S", tag: "test", returns: "{}" };
  return { ...described, method: method.toLowerCase() as "get", path, auth: "bearer", ...more };
}
