/*
 * Checks how help is searched, fetched, cached and shown, both for people over HTTP and for an
 * agent through its tool. Guides that ship with the server are the base, and the site's articles
 * are laid over them only if they verify and fit. The cache tests restart the server between
 * steps, so that what is read afterwards comes from disk or from a new download. The last two
 * tests call the snapshot loader and the text splitting directly.
 */
import assert from "node:assert/strict";
import { readdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import type { HelpCatalog, HelpDoc, HelpSearch } from "@plenvaro/api/routes/content/help";
import { helpTokens, sectionsOf } from "../../src/content/help/search.ts";
import { HELP_SNAPSHOT_FILE, loadBundledHelpFiles } from "../../src/content/help/shipped.ts";
import { playbooks } from "../../src/positions/playbooks/feature.ts";
import { type Client, dataOf, givePosition, scratchDirectory } from "../../src/testing/index.ts";
import { calling, openMatter, promptOf, settled, startWithModel } from "../runs/run-kit.ts";
import { startWithContent } from "./content-kit.ts";

const articleOf = (person: Client, path: string) => dataOf(person.get<HelpDoc>(`/v1/help/articles/${path}`));

test("an agent and a person find the shipped guides, in the language that they ask in", async (t) => {
  const search = (query: string) => calling("search_plenvaro_help", { query });
  // The model's turns are scripted: two searches, then an answer. Its third request therefore
  // carries the results of both.
  const { owner, model } = await startWithModel(t, [
    search("邮箱密码换了怎么办"),
    search("  "),
    { text: "再连一次。" },
  ]);
  await settled(owner, (await openMatter(owner, "帮我查查")).id);
  // A blank query comes back to the agent as a message and doesn't end the run. The s flag lets
  // the pattern span lines.
  assert.match(promptOf(await model.received(3)), /用同一个地址再连一次.*query 不能为空/s);

  const found = async (query: string) => (await dataOf(owner.get<HelpSearch>(`/v1/help/search?q=${query}`))).results;
  assert.equal((await found("roll back an update"))[0]?.title, "Updates of skills and positions");
  assert.equal((await found("请问 mailbox"))[0]?.title, "Connecting a mailbox");
  // A query without a match gives an empty list, while an unknown article is a 404.
  assert.deepEqual(await found("量子纠缠"), []);
  assert.equal((await owner.get("/v1/help/articles/nothing")).status, 404);
});

test("the site's articles are shown only verified and fit for this version, and stay when it is down", async (t) => {
  const { server, owner, cloud, brand } = await startWithContent(t);
  // The note below is meant for this position, so somebody has to hold it before it can be
  // pending.
  await givePosition(server, await server.addPerson(), "customer-care");
  // One article is sound and has an alias, one requires a version far ahead, one has a hash that
  // doesn't fit its text, and one is a note for a position.
  cloud.content.help = [
    { kind: "guide", slug: "cards", aliases: ["approval-cards"], title: "卡片", text: "见[更新](/docs/updates/)。" },
    { kind: "guide", slug: "connect-a-mailbox", requires: "99.0.0", title: "新版邮箱", text: "还没有的功能。" },
    { kind: "guide", slug: "content-updates", hash: "0".repeat(64), title: "更新", text: "被人换过的正文。" },
    {
      kind: "note",
      slug: "peak",
      category: "playbook",
      positions: ["customer-care"],
      title: "旺季回信",
      text: "先分轻重。",
    },
  ];
  await server.advance(0);
  await server.advance(6 * 3_600_000);
  assert.partialDeepStrictEqual((await brand().use(playbooks)).pendingPlaybooks(), [{ title: "旺季回信" }]);

  cloud.frame.outage = /./;
  await server.restart();
  assert.partialDeepStrictEqual(await dataOf(owner.post("/v1/help/refresh", {})), { status: "failed" });
  const { items } = await dataOf(owner.get<HelpCatalog>("/v1/help"));
  assert.deepEqual(
    items.map(({ slug }) => slug),
    ["connect-a-mailbox", "teach-your-brand", "cards", "content-updates", "peak"],
  );
  // The article's link was relative to the site; it is shown with the site's address in front, so
  // it works inside the product too.
  const markdown = `见[更新](${cloud.url}/docs/updates/)。`;
  assert.partialDeepStrictEqual(await articleOf(owner, "approval-cards"), {
    slug: "cards",
    source: "online",
    markdown,
  });
  // The shipped guide stays in view, with a sign that a newer one exists.
  assert.partialDeepStrictEqual(await articleOf(owner, "connect-a-mailbox"), { title: "连接邮箱", newer_online: true });
  // The text with the wrong hash is dropped, and the shipped guide's section shows in its place.
  assert.match((await articleOf(owner, "content-updates")).markdown ?? "", /## 退回上一版/);

  const texts = join(server.dataDir, "help-cache", "md");
  // Every stored text is overwritten. The right text must come back once the site is up, so a
  // stored copy isn't shown on trust.
  for (const name of readdirSync(texts)) writeFileSync(join(texts, name), "改过的");
  cloud.frame.outage = undefined;
  await server.restart();
  assert.equal((await articleOf(owner, "peak?kind=note")).markdown, "先分轻重。");
  cloud.content.help = [];
  await dataOf(owner.post("/v1/help/refresh", {}));
  // Articles that the site no longer lists lose their stored texts as well.
  assert.deepEqual(readdirSync(texts), []);
});

test("a sound snapshot takes the place of the checkout's guides, and a damaged one doesn't", (t) => {
  const directory = scratchDirectory(t);
  const namesWith = (snapshot: string): string[] => {
    writeFileSync(join(directory, HELP_SNAPSHOT_FILE), snapshot);
    return [...loadBundledHelpFiles(directory).keys()];
  };
  // A sound snapshot replaces the guides as a whole and isn't merged with them: one.md is the only
  // name left.
  assert.deepEqual(namesWith('{"schema":1,"files":{"one.md":"# One"}}'), ["one.md"]);
  // The first is valid JSON with another schema number, the second doesn't parse. Both fall back
  // to the checkout's guides.
  for (const damaged of ['{"schema":2,"files":{}}', "{"]) assert.ok(namesWith(damaged).includes("approval-cards.md"));
});

test("help text falls into words, pairs of characters and sections", () => {
  // Latin words come first, in lower case; a single letter such as "a" is dropped, and "end."
  // loses its full stop while "c++" keeps its signs. Four Chinese characters in a row give three
  // overlapping pairs, and one that stands alone is kept.
  assert.deepEqual(helpTokens("GPT-4o 使用技能，我 a c++ end."), [
    "gpt-4o",
    "c++",
    "end",
    "使用",
    "用技",
    "技能",
    "我",
  ]);
  // Headings of level two and three open a section; the title opens none, and a deeper heading
  // stays in the text. A section without text is kept, with an empty string.
  assert.deepEqual(sectionsOf("# Title\n\n## One \n#### Deep\n### Two"), [
    { heading: "One", text: "#### Deep\n" },
    { heading: "Two", text: "" },
  ]);
});
