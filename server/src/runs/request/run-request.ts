/*
 * Gathers what a run's agent is given into one request: tools, budget, prompt sections, skills,
 * context and turns. An opening record is made first and handed to the brand's ports and hooks,
 * which fill in the parts that depend on the brand. A missing port leaves its part out or falls
 * back to a default. Besides returning the request, the code sets the run's `basis`, which the
 * context items are later built from.
 */
import type { ContextItem, PromptSection, RunRequest, RunSkill } from "@plenvaro/contracts/runs";
import { EXTERNAL_FENCE, timeContextItem } from "@plenvaro/contracts/text";
import { webOf, type RoleDefinition } from "@plenvaro/roles";
import type { Brand } from "../../assembly/brand.ts";
import { groundDraft } from "../../cards/index.ts";
import { estimateBatchItems, runBudgetCaps } from "../limits/budget-caps.ts";
import type { LiveRun } from "../live/live-run.ts";
import type { ReplyDefaults, RunOpening } from "../run-part.ts";
import { runHooks, runPort } from "../run-parts.ts";
import { offeredTools } from "../tools/offered-tools.ts";
import { runBrowserFor } from "./browser-grant.ts";
import { matterHistoryItem, recordOfTurn } from "./matter-history.ts";
import { retryTailSection } from "./retry-tail.ts";
import { supportRulesSection } from "./support-rules.ts";

/**
 * Past this budget the oldest turns are folded until the rest cost about 7200 tokens, 0.6 of it.
 * It bounds only the history item: the request's `turns` carry the same earlier turns unfolded.
 */
const HISTORY_TOKENS = 12_000;

export async function buildRunRequest(run: LiveRun): Promise<RunRequest> {
  const { id, matter, actor, role, conversation, view } = run;
  const { brand } = run.host;
  const opening: RunOpening = { run_id: id, matter, actor, role, brief: view.brief, turns: conversation.opening };
  const { vertical, time_zone } = (await runPort(brand, "brandProfile")?.()) ?? {};
  // Settled before the request is put together, because the budget depends on whether the browser
  // is open.
  const browser = await runBrowserFor({
    browser: runPort(brand, "browser"),
    docPlatforms: runPort(brand, "docPlatforms"),
    role_id: role.id,
    browser_scope: role.browser_scope,
  });
  // A mail that speaks of fifty items doesn't buy itself a larger budget.
  const batchItems = conversation.opening.some(({ by }) => by === "inbound") ? 0 : estimateBatchItems(view.brief);
  const connect_token = await runPort(
    brand,
    "connectToken",
  )?.(opening).catch((error: unknown) => {
    // Most runs have no use for it, and the others are told so by their tools.
    brand.server.report("a run's way to the connections", error);
    return undefined;
  });
  const tools = { ...offeredTools(brand, role), ...(connect_token !== undefined && { connect_token }) };
  // A web tool that the role lists but the run isn't offered is dropped here. The narrowed list
  // replaces the role's own in the call of `webOf` below.
  const webTools = role.web_tools.filter((name) => tools.allow.includes(name));
  const mayRefund = role.actions.some(({ change_kind }) => change_kind === "refund");
  const reply = matter.kind === "conversation" ? await runPort(brand, "replyDefaults")?.(opening) : undefined;
  const { inbound } = conversation;
  // Has to come before `ownContext`, which reads `run.basis` for the brand's facts. Without an
  // inbound message the query is an empty line and the brief.
  run.basis = await groundDraft(brand, actor, { query: `${inbound ?? ""}\n${view.brief}`, inbound, run_id: id });
  return {
    id,
    kind: matter.kind,
    workspace_id: brand.id,
    matter_id: matter.id,
    actor,
    runtime: { model: run.model, reasoning_effort: run.effort },
    budget: runBudgetCaps({ browsing: browser.open, batchItems }),
    tools,
    persona: { sections: await sectionsOf(brand, opening, vertical) },
    skills: await skillsOf(brand, opening),
    context: [...(await ofAll(runHooks(brand, "context"), opening)), ...ownContext(run, time_zone, reply)],
    turns: [...conversation.prior.map(recordOfTurn), ...conversation.opening],
    expectations: { outputs: mayRefund ? ["answer", "draft", "staged_change"] : ["answer", "draft"] },
    prior_cards: conversation.hasCards,
    browser,
    vertical,
    ...webOf({ ...role, web_tools: webTools }),
  };
}

/**
 * The role's own section stands in only when the port gives nothing at all; an empty list from it
 * is kept. Errors aren't caught here, so a failing source fails the whole request.
 */
async function sectionsOf(brand: Brand, run: RunOpening, vertical: string | undefined): Promise<PromptSection[]> {
  const { role, matter, brief } = run;
  const persona = (await runPort(brand, "persona")?.(run)) ?? [roleSection(role)];
  const support = await runPort(brand, "supportRules")?.();
  const tracker = await runPort(brand, "retryTracker")?.();
  return [
    ...persona,
    support && supportRulesSection(support, { skills: role.skills, role_id: role.id, vertical }),
    tracker && retryTailSection(tracker, matter.id, brief),
    ...(await ofAll(runHooks(brand, "sections"), run)),
  ].filter((section) => section !== undefined);
}

function roleSection({ name, description }: RoleDefinition): PromptSection {
  return { id: "role", name: "职责", order: 20, text: `你的职责是「${name.zh}」：${description}` };
}

/**
 * Without a registry the list is empty, even when the role names skills. The tier is looked up for
 * the acting person's `actor`, not for the role alone.
 */
async function skillsOf(brand: Brand, { role, actor }: RunOpening): Promise<RunSkill[]> {
  const registry = await runPort(brand, "skills")?.();
  return registry ? role.skills.map((skill) => ({ ...skill, tier: registry.tierOf(skill.name, actor) })) : [];
}

function ownContext(
  { matter, conversation, host, basis }: LiveRun,
  companyTz: string | undefined,
  reply: ReplyDefaults | undefined,
): ContextItem[] {
  const { id, title, context } = matter;
  const source_ref = { type: "matter", id };
  const summary = [`这件事：${title}`, ...(context.summary ? [`进展：${context.summary}`] : [])].join("\n");
  // A conversation with an outsider is named and summed up in their words.
  const isOurs = matter.kind !== "conversation";
  // The summary and the thread share the matter's id, so only `kind` tells them apart. With reply
  // defaults the thread's content is an object whose `body` is the brief, set last so that no
  // default replaces it; otherwise it is the plain brief.
  return [
    matterHistoryItem({ turns: conversation.prior, budgetTokens: HISTORY_TOKENS, matter_id: id }),
    basis.prompt === undefined ? undefined : { id: "brand_facts", kind: "knowledge", content: basis.prompt },
    { id, kind: "matter_summary", source_ref, content: isOurs ? summary : EXTERNAL_FENCE.fencePayload(summary) },
    timeContextItem({ now: host.brand.clock.now(), companyTz }),
    { id, kind: "thread", source_ref, content: reply ? { ...reply, body: conversation.brief } : conversation.brief },
  ].filter((item) => item !== undefined);
}

/**
 * Hooks run at the same time, yet their items keep the hooks' order. One that rejects makes the
 * whole call reject.
 */
async function ofAll<Item>(hooks: ((run: RunOpening) => Promise<Item[]>)[], run: RunOpening): Promise<Item[]> {
  return (await Promise.all(hooks.map((ask) => ask(run)))).flat();
}
