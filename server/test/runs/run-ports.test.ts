/*
 * Runs whole matters on a test server to check the ports through which features shape a run:
 * rules, context, browser, web search, retry hints and what happens at the end. A test defines a
 * feature that fills some ports, starts the server with it, opens a matter and waits until it has
 * settled. The effects are then read from the model's prompt, the timeline, the recorded events or
 * the request handed to afterRun. Bad wiring shows up earlier, as a server that refuses to start.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { RunRequest } from "@plenvaro/contracts/runs";
import { defineFeature } from "../../src/assembly/feature.ts";
import { skills } from "../../src/skills/feature.ts";
import { startTestServer } from "../../src/testing/index.ts";
import { draftFor } from "../cards/card-kit.ts";
import { brandOf, calling, holderOf, openMatter, promptOf, settled, startWithModel, toolNamesOf } from "./run-kit.ts";

const section = (text: string, tail = false) => ({ id: text, name: text, order: 50, text, tail });
const skill = (name: string) => ({ name, load: "on_demand" as const });
/**
 * Both skills are granted by the role, but only care gets a text later on, so empty tests a skill
 * that is granted and can't be read.
 */
const ROLE = { id: "dtc.live-chat@2", skills: [skill("care"), skill("empty")], web_tools: ["web_search" as const] };

test("while nothing fills the ports, a run has no web search or browser", async (t) => {
  let request: RunRequest | undefined;
  // afterRun hands over the finished request, which is why request is read only after settled.
  const watcher = defineFeature({ name: "watcher", runs: { afterRun: (_module, end) => (request = end.request) } });
  const { server, model } = await startWithModel(t, [{ text: "好的。" }], [watcher]);
  // The role asks for web search and a browser scope, so their absence below is due to the
  // unfilled ports.
  const clerk = await holderOf(server, { ...ROLE, browser_scope: ["example.com"] });
  await settled(clerk, (await openMatter(clerk, "看看这 15 条")).id);
  assert.ok(!toolNamesOf(await model.received(1)).includes("web_search"));
  // The brief speaks of 15 items, which raises the cap on tool calls from the plain 12 to 42.
  assert.deepEqual([request?.browser, request?.budget.max_tool_calls], [{ open: false }, 42]);
});

test("a feature fills the ports of runs", async (t) => {
  let request: RunRequest | undefined;
  const filler = defineFeature({
    name: "filler",
    runs: {
      sections: () => [section("Never swear")],
      context: () => [{ id: "note", kind: "note", content: "Closed on Sundays" }],
      shownText: (_module, text) => text.replace("<tag/>", ""),
      afterRun: (_module, end) => (request = end.request),
      supportRules: () => ({ skills: ["care"], chatAnswering: (of) => `Chat about ${of}`, mailDraft: () => "Mail" }),
      // Opens the browser only for an empty list of platforms. Since docPlatforms rejects, the
      // open browser asserted below shows that a failed lookup counts as an empty list and doesn't
      // stop the run.
      browser: () => ({ grantOf: ({ doc_platforms }) => ({ open: doc_platforms.length === 0 }) }),
      docPlatforms: () => Promise.reject(new Error("offline")),
      // The port gives back the search function itself. Its native usage has to reach the run's
      // events as model usage of its own, checked at the end through the 70 input tokens.
      webSearch: () => async (query, _most, context) => ({
        sources: [{ title: `${query} by ${context?.source}` }],
        truncated: false,
        native_usage: { model: "searcher", input_tokens: 70, output_tokens: 7, cached_tokens: 0 },
      }),
      retryTracker: () => ({
        getActiveRetryForScope: () => ({
          tool_name: "post",
          consecutive_failures: 2,
          evidence: { failure_code: "wall" },
        }),
        // The brief "再试一次" contains the phrase, so the hint is added. It reads "post 2 wall": the
        // tool, its consecutive failures and the failure code.
        shouldInjectRetryTailHint: (_record, brief) => brief.includes("再试"),
        rindleRetryBriefHint: ({ tool, attempts, failure_code }) => `${tool} ${attempts} ${failure_code}`,
        buildConditionalRetryTailSection: (_record, hint) => section(hint, true),
      }),
    },
  });
  const read = (name: string | number) => ({ name: "read_skill", arguments: { name } });
  const search = { name: "web_search", arguments: { query: "oak" } };
  // One answer makes five calls, so the next model call carries all their results. The padded name
  // is trimmed and found, empty has no text, other isn't the role's, and 7 isn't a name.
  const answers = [{ toolCalls: [read(" care "), read("empty"), search, read("other"), read(7)] }];
  const { server, model } = await startWithModel(t, [...answers, { text: "好了。<tag/>" }], [filler]);
  // The profile and the skill's text are set before the matter is opened, so the run finds both.
  // The vertical comes back in the prompt as "Chat about digital".
  await server.owner.patch("/v1/onboarding/profile", { vertical: "digital" });
  const { registry } = await brandOf(server).use(skills);
  const layer = { tier: "company", workspace_id: server.owner.workspace_id, version: "1.0.0" } as const;
  registry.putFromMarkdown({ ...layer, markdown: "---\nname: care\n---\nBe kind" });
  const clerk = await holderOf(server, ROLE);
  const { id, run_id } = await openMatter(clerk, "再试一次");

  // The model's text ended in a tag, which shownText took out before it reached the timeline.
  assert.equal((await settled(clerk, id)).at(-1)?.text, "好了。");
  // The second call is the first that holds the results of the tools.
  const prompt = promptOf(await model.received(2));
  for (const expected of [
    "Never swear",
    "Closed on Sundays",
    "Asia/Shanghai",
    "Chat about digital",
    "post 2 wall",
    "- care (company/on_demand)",
    "Be kind",
    "读不到「empty」",
    "这条职责没有这个技能：other",
    "要给一个技能名",
    "oak by local",
  ]) {
    // The expected text doubles as the message, so a failure names what was missing.
    assert.ok(prompt.includes(expected), expected);
  }
  // The brief names no batch, so 30 is the cap of a run that browses.
  assert.deepEqual([request?.browser, request?.budget.max_tool_calls], [{ open: true }, 30]);
  assert.partialDeepStrictEqual(brandOf(server).events.read({ run_id, types: ["model.usage"] }), [
    { payload: { purpose: "web_search", input_tokens: 70 } },
  ]);
});

test("a blocked run ends with a line and its setup card", async (t) => {
  const setup = defineFeature({
    name: "setup",
    // The brand itself becomes the module, which gives onRunBlocked access to its cards. The tool
    // reports success, and it is needs_connection in its data that marks the run as blocked.
    install: async (brand) => brand,
    tools: { read_orders: async () => ({ status: "ok", data: { needs_connection: "shop", connection_name: "店铺" } }) },
    offers: { read_orders: { isFor: () => true } },
    runs: {
      onRunBlocked: async (brand, { actor, needs }) => ({
        item: await brand.cards.propose(draftFor([actor], {}, { kind: "setup", title: `连接 ${needs.join()}` })),
        attach: true,
      }),
    },
  });
  const { owner } = await startWithModel(t, [calling("read_orders"), { text: "店铺还连不上。" }], [setup]);
  // The card comes after the line that refers to it, so the two are the last entries in this
  // order.
  const [line, card] = (await settled(owner, (await openMatter(owner, "看看订单")).id)).slice(-2);
  // The line shows the connection's readable name, while the port gets its key, shop, and puts
  // that in the card's title.
  assert.deepEqual(line?.blocked, {
    reason: "missing_connection",
    connections: ["店铺"],
    card_id: card?.approval_item_id,
  });
  assert.deepEqual([card?.kind, card?.text], ["card", "连接 shop"]);
});

test("a run whose rules can't be read fails instead of going without them", async (t) => {
  // Unlike a failed lookup of document platforms, a failed read of the rules must end the run.
  const broken = defineFeature({ name: "broken", runs: { sections: () => Promise.reject(new Error("disk")) } });
  const { server, owner, model } = await startWithModel(t, [], [broken]);
  assert.equal((await settled(owner, (await openMatter(owner, "你好")).id)).at(-1)?.failed?.code, "internal");
  // No model call was made, so the run stopped before it could act without its rules, and the
  // error was reported once.
  assert.deepEqual([model.requests.length, server.reports.length], [0, 1]);
});

test("two features can't fill one port", async (t) => {
  // Both claim the same port, and the clash is found at startup, before any run.
  const features = ["a", "b"].map((name) => defineFeature({ name, runs: { persona: () => [] } }));
  await assert.rejects(startTestServer(t, { features }), /both claim the port persona/);
});

test("a tool has to say which roles get it", async (t) => {
  // It has a tool and no offers. The error must name the tool, so that the careless feature can be
  // found.
  const careless = defineFeature({
    name: "careless",
    tools: { read_payslips: async () => ({ status: "ok", data: [] }) },
  });
  await assert.rejects(startTestServer(t, { features: [careless] }), /read_payslips.*isFor/);
});
