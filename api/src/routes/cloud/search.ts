/*
 * Serves the settings that decide where search data comes from, and the two queries that fetch
 * such data. The settings routes work on one `SearchSettingsView`: each change answers with the
 * new view, while the key test answers with a verdict instead. Changing or testing settings is
 * declared through `forOwners`, reading them and running queries through `forPeople`. Handlers
 * parse the body first and then pass the actor and the parsed input to the shared port.
 */
import type { Actor } from "@plenvaro/contracts";
import { z } from "zod";
import { body } from "../../gateway/request-body.ts";
import type { Route } from "../../gateway/route.ts";
import { orgRouteKinds } from "../org/org-requests.ts";

const ChoiceBody = z.object({ choice: z.enum(["official", "byo", "none"]) });
/**
 * Used both for saving a key and for testing one. Both fields are optional, so `{}` is valid
 * input: for the test that means trying the stored key, as its summary says. Code behind `setByo`
 * and `testByo` must therefore cope with a missing `provider` or `api_key`.
 */
const OwnKeyBody = z.object({ provider: z.string().max(40).optional(), api_key: z.string().max(500).optional() });
/**
 * Checks types and lengths only. There is no list of permitted engines, countries or languages
 * here, and an empty string passes, so the port gets these values as the caller wrote them.
 */
const SerpBody = z.object({
  query: z.string().max(2000),
  engine: z.string().max(40),
  country: z.string().max(40),
  language: z.string().max(40),
  device: z.string().max(40).optional(),
});
/**
 * A loose object keeps keys it doesn't know and hands them to the port, where a plain `z.object`
 * would drop them. `question` is trimmed before its length is checked, so a question of spaces
 * only is refused. Between 1 and 20 platforms must be given.
 */
const ProbeBody = z.looseObject({
  question: z.string().trim().min(1).max(2000),
  platforms: z.array(z.string().max(40)).min(1).max(20),
});

export interface SearchSettingsView {
  choice: "official" | "byo" | "none";
  provider: string | undefined;
  /**
   * Tells only that a key is stored. The view has no field for the key itself, and a new field
   * shouldn't bring it into the answer.
   */
  has_key: boolean;
  providers: string[];
}

/**
 * The named fields are guaranteed, and further ones may come along under the index signature.
 * Those are typed unknown and need a check before use.
 */
export interface SerpAnswer {
  query: object;
  items: unknown[];
  fetched_at: string;
  source: string;
  credits: number;
  [field: string]: unknown;
}

/**
 * The output type describes the value after parsing, which is what the handlers pass on.
 */
type OwnKey = z.output<typeof OwnKeyBody>;

/**
 * Each method takes the actor because one port serves everybody: without it the port couldn't tell
 * whose settings are meant.
 */
export interface SearchDataPort {
  settings(actor: Actor): Promise<SearchSettingsView>;
  setChoice(actor: Actor, choice: SearchSettingsView["choice"]): Promise<SearchSettingsView>;
  setByo(actor: Actor, input: OwnKey): Promise<SearchSettingsView>;
  clearByo(actor: Actor): Promise<SearchSettingsView>;
  testByo(actor: Actor, input: OwnKey): Promise<{ ok: boolean; message: string }>;
  serp(actor: Actor, query: z.output<typeof SerpBody>): Promise<SerpAnswer>;
  aiAnswers(actor: Actor, probe: z.output<typeof ProbeBody>): Promise<{ results: unknown[] }>;
}

const path = "/v1/cloud/search";
const humanOnly = "搜索数据的 key 和来源只能由所有者自己定";
const returns = "SearchSettings";

export function searchDataRoutes(port: SearchDataPort): Route[] {
  // `orgRouteKinds` expects a function that finds a port for an actor. Here the port is already at
  // hand, so the function ignores its argument and returns the same object each time.
  const { forPeople, forOwners } = orgRouteKinds(async () => port, "cloud");
  return [
    forPeople(
      { method: "get", path, operationId: "getSearchData", summary: "搜索数据从哪里来", returns },
      ({ actor }) => port.settings(actor),
    ),
    forOwners(
      {
        method: "put",
        path: `${path}/choice`,
        operationId: "chooseSearchData",
        summary: "选搜索数据的来源：官方、自己的 key 或者不用",
        humanOnly,
        body: ChoiceBody,
        returns,
      },
      async ({ actor, context }) => port.setChoice(actor, (await body(context, ChoiceBody)).choice),
    ),
    forOwners(
      {
        method: "put",
        path: `${path}/own-key`,
        operationId: "setSearchKey",
        summary: "存自己的搜索数据 key",
        humanOnly,
        body: OwnKeyBody,
        returns,
      },
      async ({ actor, context }) => port.setByo(actor, await body(context, OwnKeyBody)),
    ),
    forOwners(
      {
        method: "delete",
        path: `${path}/own-key`,
        operationId: "clearSearchKey",
        summary: "删掉自己的搜索数据 key",
        humanOnly,
        returns,
      },
      ({ actor }) => port.clearByo(actor),
    ),
    forOwners(
      {
        method: "post",
        path: `${path}/own-key/test`,
        operationId: "testSearchKey",
        summary: "试一下 key 能不能用；不给就试存着的那把",
        humanOnly,
        body: OwnKeyBody,
        returns: "{ ok, message }",
      },
      async ({ actor, context }) => port.testByo(actor, await body(context, OwnKeyBody)),
    ),
    forPeople(
      {
        method: "post",
        path: `${path}/serp`,
        operationId: "searchResults",
        summary: "取一页搜索结果",
        humanOnly: "花积分买数据要人来做",
        body: SerpBody,
        returns: "{ query, items, fetched_at, source, credits }",
      },
      async ({ actor, context }) => port.serp(actor, await body(context, SerpBody)),
    ),
    forPeople(
      {
        method: "post",
        path: `${path}/ai-answers`,
        operationId: "askAiAssistants",
        summary: "看几个 AI 助手怎么回答一个问题",
        humanOnly: "花积分买数据要人来做",
        body: ProbeBody,
        returns: "{ results }",
      },
      async ({ actor, context }) => port.aiAnswers(actor, await body(context, ProbeBody)),
    ),
  ];
}
