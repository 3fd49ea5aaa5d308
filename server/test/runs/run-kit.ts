/*
 * Starts an in-process server with a scripted model and a few shop tools, then lets a test act as
 * a person and look at the outcome. A test usually calls startWithModel, opens a matter, waits
 * with settled and reads the timeline or the prompts that the model received. Roles for further
 * people are made with holderOf. The script answers model calls, so its length and order have to
 * fit the run under test.
 */
import type { LiveRunView } from "@plenvaro/api";
import type { RoleDefinition } from "@plenvaro/roles";
import type { MatterEvent, Said } from "@plenvaro/work";
import type { ModelCall, ScriptEntry } from "@quorvane-ai/kiv-llm-client/testing";
import type { JsonObject } from "@quorvane-ai/kiv-util-values";
import { actionRetry } from "../../src/cards/action-retry/feature.ts";
import { defineFeature, type Feature, type Tool } from "../../src/assembly/feature.ts";
import { runs } from "../../src/runs/feature.ts";
import { setup } from "../../src/setup/feature.ts";
import { supportBoundaries } from "../../src/support/boundaries/feature.ts";
import {
  addModelSource,
  dataOf,
  startTestServer,
  until,
  type Client,
  type InProcessServer,
  type Person,
  type Scope,
} from "../../src/testing/index.ts";

export const ORDER = { id: "1001", name: "#1001", financial_status: "paid", total_price: 80, email: "kim@example.com" };

export const shop = defineFeature({
  name: "test-shop",
  tools: {
    // The query is echoed in the title as JSON, so a test can see what the tool was given: a query
    // of "oak" gives the title Lamp "oak".
    search_items: async (_module, { input }) => ({
      status: "ok",
      data: { via: "api", items: [{ title: `Lamp ${JSON.stringify(input.query)}` }] },
    }),
    get_order: async () => ({ status: "ok", data: ORDER }),
    // Its offer below refuses every role, so the text should turn up in no run; a test can look
    // for it to prove that.
    read_payroll: async () => ({ status: "ok", data: "secret salaries" }),
  },
  offers: {
    get_order: { isFor: () => true },
    search_items: { isFor: () => true, definition: { description: "Finds items", input_schema: { type: "object" } } },
    read_payroll: { isFor: () => false },
  },
});

/**
 * Pairs each tool with an offer to every role, for tests that don't care about who gets a tool. A
 * tool without an offer stops the server from starting.
 */
export function toolsForAll<Module>(tools: Record<string, Tool<Module>>): Pick<Feature<Module>, "tools" | "offers"> {
  return { tools, offers: Object.fromEntries(Object.keys(tools).map((name) => [name, { isFor: () => true }])) };
}

export async function startWithModel(scope: Scope, answers: ScriptEntry[], features: Feature[] = []) {
  // The server's own feature leaves a port to the test's.
  const own = {
    retryTracker: actionRetry,
    onRunBlocked: setup,
    supportRules: supportBoundaries,
    changeGuard: supportBoundaries,
  };
  // The ports that the test's features fill. Two features can't fill one port, so the server's own
  // holder of such a port has to be left out.
  const filled = new Set(features.flatMap(({ runs = {} }) => Object.keys(runs)));
  // Leaving out a feature drops it whole: a test that fills just supportRules loses the
  // changeGuard of supportBoundaries as well.
  const without = Object.entries(own).flatMap(([port, feature]) => (filled.has(port) ? [feature] : []));
  const server = await startTestServer(scope, { features: [shop, ...features], without });
  // The model source is added through the owner, which needs the running server.
  return { server, owner: server.owner, model: await addModelSource(scope, server.owner, { answers }) };
}

export function calling(name: string, input: JsonObject = {}, text?: string) {
  return { text, toolCalls: [{ name, arguments: input }] };
}

/**
 * Opening a matter with a brief also starts its first run, whose id comes back for reading that
 * run's events.
 */
export async function openMatter(person: Client, brief: string): Promise<{ id: string; run_id: string }> {
  const opened = person.post<{ matter: { id: string }; run_id: string }>("/v1/matters", { title: "A matter", brief });
  const { matter, run_id } = await dataOf(opened);
  return { id: matter.id, run_id };
}

export function say(person: Client, matter_id: string, text: string): Promise<Said> {
  return dataOf(person.post<Said>(`/v1/matters/${matter_id}/messages`, { text }));
}

export async function timelineOf(person: Client, matter_id: string): Promise<MatterEvent[]> {
  return (await dataOf(person.get<{ timeline: MatterEvent[] }>(`/v1/matters/${matter_id}/timeline`))).timeline;
}

export async function liveOf(person: Client, matter_id: string): Promise<LiveRunView | null> {
  return (await dataOf(person.get<{ live: LiveRunView | null }>(`/v1/matters/${matter_id}/live`))).live;
}

/** The timeline, once no run of the matter is live. */
export async function settled(person: Client, matter_id: string): Promise<MatterEvent[]> {
  // A live view of null is the sign that nothing is running.
  await until(async () => (await liveOf(person, matter_id)) === null);
  return timelineOf(person, matter_id);
}

/**
 * Joins the contents of all messages, tool results included, so a test can search one string. It
 * suits text contents; a list of parts would not come out readable.
 */
export function promptOf({ body }: ModelCall): string {
  return (body.messages as { content: unknown }[]).map(({ content }) => content).join("\n");
}

/**
 * Expects a call that carries tools.
 */
export function toolNamesOf({ body }: ModelCall): string[] {
  return (body.tools as { function: { name: string } }[]).map((tool) => tool.function.name);
}

export function brandOf(server: InProcessServer) {
  return server.inside.brands.forWorkspace(server.owner.workspace_id);
}

export function runsOf(server: InProcessServer) {
  return brandOf(server).use(runs);
}

/** Somebody whose role is that of a member, with these changes. */
export function holderOf(server: InProcessServer, changes: Partial<RoleDefinition>): Promise<Person> {
  const { roles } = server.inside.roles;
  // The changes come last and can replace even the id. Without an id of their own, two calls on
  // one server would register the same test.clerk.
  const role = { ...roles.require("common.member"), id: "test.clerk", ...changes };
  // The role is registered before the person who refers to it by id.
  roles.register(role);
  return server.addPerson({ role_id: role.id });
}
