import assert from "node:assert/strict";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { test, type TestContext } from "node:test";
import { sampleMail } from "@plenvaro/channels/testing";
import type { FactCard } from "@plenvaro/knowledge";
import { addModelSource, connectMailbox, dataOf, START_TIME, startTestServer, until } from "@plenvaro/server/testing";
import type { Matter } from "@plenvaro/work";
import { knowledgeImports } from "../../src/knowledge/imports/feature.ts";
import { finished, openCards, statements } from "../knowledge/import-kit.ts";
import { approve, NEEDS_DOVECOT, sharedMailWorld } from "../mail/mail-kit.ts";

const world = sharedMailWorld();
const PAGES = new Map([
  ["/", '<a href="/products/lamp">Lamp</a> <a href="/policies/refund-policy">Returns</a> <a href="/jobs">Jobs</a>'],
  ["/products/lamp", "The lamp is 40 cm tall."],
  ["/policies/refund-policy", "Unused items can be returned within 30 days."],
]);

/** A shop's site on this machine. Gives the paths in the order in which they were read. */
async function startSite(t: TestContext) {
  const read: string[] = [];
  const site = createServer(({ url = "" }, response) => {
    read.push(url);
    response.writeHead(PAGES.has(url) ? 200 : 404, { "content-type": "text/html" }).end(PAGES.get(url));
  });
  await new Promise<void>((resolve) => site.listen(0, "127.0.0.1", resolve));
  t.after(() => site.close());
  const { port } = site.address() as AddressInfo;
  const fetchHere = (url: string, request: object) =>
    fetch(`http://127.0.0.1:${port}${new URL(url).pathname}`, request);
  return { read, fetch: fetchHere };
}

test("the site and the mail of the brand teach answers that wait for a person", NEEDS_DOVECOT, async (t) => {
  const server = await startTestServer(t);
  const { owner } = server;
  const support = await server.addPerson({ role_id: "dtc.support" });
  const site = await startSite(t);
  Object.assign(server.inside.shared(knowledgeImports), { fetch: site.fetch });

  const prompts: string[] = [];
  await addModelSource(t, owner, {
    otherwise({ body }) {
      const { messages = [], tools } = body as { messages?: { role: string; content: unknown }[]; tools?: unknown };
      const last = messages.at(-1);
      if (tools && last?.role === "tool") return { text: "好。" };
      if (tools) return { toolCalls: [{ name: "learn_support_knowledge", arguments: { urls: ["shop.example"] } }] };
      const prompt = String(last?.content);
      prompts.push(prompt);
      const item = (question: string, answer: string) => ({ text: JSON.stringify({ items: [{ question, answer }] }) });
      if (prompt.includes("/products/lamp\n")) return item("How tall is the lamp?", "It is 40 cm tall.");
      if (prompt.includes("/refund-policy\n")) return item("Can I return it?", "Yes, unused items within 30 days.");
      if (!prompt.includes("封历史邮件")) return { text: '{"items":[]}' };
      return {
        text: '{"question":"Do you ship to France?","answer":"Yes, we do. ann@customer.example","confidence":90}',
      };
    },
  });

  const mailbox = await connectMailbox(owner, world());
  const at = (minutes: number) => new Date(Date.parse(START_TIME) - 86_400_000 + minutes * 60_000);
  for (const [index, name] of ["Ann", "Ben", "Cleo"].entries()) {
    const asked = `<asked-${index}@customer.example>`;
    const text = `Do you ship to France?\n\nThanks,\n${name} Miller\n12 Oak Street`;
    const from = `${name} <${name.toLowerCase()}@customer.example>`;
    await mailbox.deliver(sampleMail({ from, to: mailbox.address, messageId: asked, text, date: at(index) }), {
      internalDate: at(index),
    });
    const reply = { from: mailbox.address, to: from, inReplyTo: asked, date: at(index + 30) };
    await mailbox.deliver(sampleMail({ ...reply, text: `Hi ${name},\n\nYes ${name}, we ship to France.` }), {
      folder: "Sent",
      internalDate: at(index + 30),
    });
  }
  const newsletter = {
    from: "News <news@list.example>",
    headers: { "List-Id": "" },
    text: "Do you ship to France? BUY",
  };
  await mailbox.deliver(sampleMail({ ...newsletter, headers: { "List-Id": "<n>" }, date: at(5) }), {
    internalDate: at(5),
  });

  const jobs = new Set<string | undefined>();
  const learn = async () => {
    const { matter } = await dataOf(
      support.post<{ matter: Matter }>("/v1/matters", { brief: "把官网和以前的邮件学一遍" }),
    );
    await server.waitForEvent("run.completed", { subject: matter.id });
    const { items } = await dataOf(owner.get<{ items: { id: string }[] }>("/v1/knowledge/imports"));
    const job = items.find(({ id }) => !jobs.has(id));
    jobs.add(job?.id);
    return finished(server, job?.id);
  };

  const first = await learn();
  assert.equal(first.learned, 3, JSON.stringify(first));
  assert.deepEqual(
    site.read.filter((path) => path !== "/sitemap.xml"),
    ["/", "/policies/refund-policy", "/products/lamp"],
  );
  const history = prompts.find((prompt) => prompt.includes("封历史邮件")) ?? "";
  assert.ok(history.includes("we ship to France") && !/Ann|Miller|Oak|customer\.example|BUY/.test(history), history);

  const { items } = await dataOf(owner.get<{ items: FactCard[] }>("/v1/knowledge/cards?status=proposed"));
  assert.deepEqual([...new Set(items.map(({ confidence }) => confidence.state))], ["unverified"]);
  assert.ok(!JSON.stringify(items).includes("customer.example"));

  assert.equal((await learn()).learned, 0);
  const [card, ...others] = openCards(server, "knowledge_batch");
  assert.ok(card && others.length === 0);
  await approve(owner, card.id);
  await until(async () => (await statements(owner)).length === 3);
  assert.equal((await learn()).learned, 0);
});
