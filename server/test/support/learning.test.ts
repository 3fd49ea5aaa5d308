/*
 * Follows learning from its sources to the card on which a person decides. A small local site and
 * a mailbox with past replies are the material, and a scripted model first calls the learning tool
 * and then answers the prompts that the import sends without tools. The tests ask for learning
 * repeatedly, since asking again must not teach the same thing twice, whether the first result is
 * still open, approved, or was cut off by a kill. The last test lands two lessons at the same
 * moment.
 */
import assert from "node:assert/strict";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { test, type TestContext } from "node:test";
import type { ImportView } from "@plenvaro/api";
import { sampleMail } from "@plenvaro/channels/testing";
import type { ApprovalItem } from "@plenvaro/contracts";
import { membersOf } from "@plenvaro/contracts/cards";
import type { FactCard } from "@plenvaro/knowledge";
import {
  addModelSource,
  connectMailbox,
  dataOf,
  START_TIME,
  startChildServer,
  startTestServer,
  until,
} from "@plenvaro/server/testing";
import { shadowCandidatesFrom } from "@plenvaro/support-core/learning";
import type { Matter } from "@plenvaro/work";
import { knowledgeImports } from "../../src/knowledge/imports/feature.ts";
import { supportLearning } from "../../src/support/learning/feature.ts";
import { finished, openCards, statements } from "../knowledge/import-kit.ts";
import { approve, NEEDS_DOVECOT, sharedMailWorld } from "../mail/mail-kit.ts";

const world = sharedMailWorld();
/**
 * The home page links to one page that teaches nothing (/jobs) and to /help, which isn't in this
 * map because the server answers it with a redirect.
 */
const PAGES = new Map([
  [
    "/",
    '<a href="/products/lamp">Lamp</a> <a href="/policies/refund-policy">Returns</a> <a href="/jobs">Jobs</a><a href="/help">Help</a>',
  ],
  ["/products/lamp", "The lamp is 40 cm tall."],
  ["/policies/refund-policy", "Unused items can be returned within 30 days."],
]);

/** A shop's site on this machine. Gives the paths in the order in which they were read. */
async function startSite(t: TestContext) {
  const read: string[] = [];
  const site = createServer(({ url = "" }, response) => {
    read.push(url);
    // Leads to another host, and the import is expected to list this page as unreadable.
    if (url === "/help") response.writeHead(302, { location: "https://other.example/" }).end();
    else response.writeHead(PAGES.has(url) ? 200 : 404, { "content-type": "text/html" }).end(PAGES.get(url));
  });
  // Port 0 lets the system pick a free port, which can be read from the address only once the
  // server listens.
  await new Promise<void>((resolve) => site.listen(0, "127.0.0.1", resolve));
  t.after(() => site.close());
  const { port } = site.address() as AddressInfo;
  // Keeps just the path of the URL, so shop.example is answered by the local server without a name
  // lookup.
  const fetchHere = (url: string, request: object) =>
    fetch(`http://127.0.0.1:${port}${new URL(url).pathname}`, request);
  return { read, fetch: fetchHere };
}

const yesterday = (minutes: number) => new Date(Date.parse(START_TIME) - 86_400_000 + minutes * 60_000);

/** Three customers have asked the same, and a colleague has answered each. */
async function deliverHistory(mailbox: Awaited<ReturnType<typeof connectMailbox>>): Promise<void> {
  // Questions come at minutes 0, 1 and 2 and their answers at 30, 31 and 32, so every answer is
  // later than all the questions. The message id ties each answer to its own question.
  for (const [index, name] of ["Ann", "Ben", "Cleo"].entries()) {
    const [askedAt, answeredAt] = [yesterday(index), yesterday(index + 30)];
    const messageId = `<asked-${index}@customer.example>`;
    const from = `${name} <${name.toLowerCase()}@customer.example>`;
    // The signature holds a name and a street so that the test can see whether they are taken out
    // before the model reads the mail.
    const question = `Do you ship to France?\n\nThanks,\n${name} Miller\n12 Oak Street`;
    await mailbox.deliver(sampleMail({ from, to: mailbox.address, messageId, text: question, date: askedAt }), {
      internalDate: askedAt,
    });
    const answer = { from: mailbox.address, to: from, inReplyTo: messageId, date: answeredAt };
    await mailbox.deliver(sampleMail({ ...answer, text: `Hi ${name},\n\nYes ${name}, we ship to France.` }), {
      folder: "Sent",
      internalDate: answeredAt,
    });
  }
}

test("the site and the mail of the brand teach answers that wait for a person", NEEDS_DOVECOT, async (t) => {
  const server = await startTestServer(t);
  const { owner } = server;
  const support = await server.addPerson({ role_id: "dtc.support" });
  const site = await startSite(t);
  // Has to happen before the first learning run, or the import would try to reach shop.example
  // itself.
  Object.assign(server.inside.shared(knowledgeImports), { fetch: site.fetch });

  const prompts: string[] = [];
  await addModelSource(t, owner, {
    // Requests with tools belong to the agent's run: first the tool call, then a closing text once
    // the tool's result is the last message. Those without tools come from the import and are told
    // apart by what the prompt contains.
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
      // The address in this answer is a trap: it must be gone from the proposed cards.
      return {
        text: '{"question":"Do you ship to France?","answer":"Yes, we do. ann@customer.example","confidence":90}',
      };
    },
  });

  const mailbox = await connectMailbox(owner, world());
  await deliverHistory(mailbox);
  // A list mail with the same question, dated between the customers' questions and the replies.
  // Its word BUY makes it easy to find if it slips into the history prompt.
  const newsletter = {
    from: "News <news@list.example>",
    headers: { "List-Id": "<n>" },
    text: "Do you ship to France? BUY",
  };
  const date = yesterday(5);
  await mailbox.deliver(sampleMail({ ...newsletter, date }), { internalDate: date });

  const jobs = new Set<string | undefined>();
  // The import's id isn't in the reply to the request, so it is found as the one not seen in an
  // earlier round. Waiting for the run to complete first makes sure that the tool has been called.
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
  // One from the lamp page, one from the returns page, and one from three equal mail exchanges.
  assert.equal(first.learned, 3, JSON.stringify(first));
  // Policy and help pages are read before products, and /jobs isn't read at all. The sitemap, a
  // 404 here, is left out of the comparison.
  assert.deepEqual(
    [...new Set(site.read)].filter((path) => path !== "/sitemap.xml"),
    ["/", "/policies/refund-policy", "/help", "/products/lamp"],
  );
  assert.partialDeepStrictEqual(first, { unreadable: [{ ref: "https://shop.example/help" }] });
  const history = prompts.find((prompt) => prompt.includes("封历史邮件")) ?? "";
  // The prompt must keep the answer but lose names, street and addresses.
  assert.ok(history.includes("we ship to France") && !/Ann|Miller|Oak|customer\.example|BUY/.test(history), history);

  const { items } = await dataOf(owner.get<{ items: FactCard[] }>("/v1/knowledge/cards?status=proposed"));
  assert.deepEqual([...new Set(items.map(({ confidence }) => confidence.state))], ["unverified"]);
  assert.ok(!JSON.stringify(items).includes("customer.example"));

  // The first proposals are still undecided at this point. They must already count as known, or a
  // second card would appear.
  assert.equal((await learn()).learned, 0);
  const [card, ...others] = openCards(server, "knowledge_batch");
  assert.ok(card && others.length === 0);
  await approve(owner, card.id);
  // A decision that failed to take effect ends the wait, and says why.
  await until(async () => server.reports.length > 0 || (await statements(owner)).length === 3);
  assert.deepEqual(server.reports, []);
  assert.equal((await learn()).learned, 0);
});

test("learning that a kill cut off is learned once when it is asked for again", NEEDS_DOVECOT, async (t) => {
  const server = await startChildServer(t);
  const { owner } = server;
  const support = await server.addPerson({ role_id: "dtc.support" });
  // Resolved by the import's first model request, so the kill surely comes while the import is
  // waiting for the model.
  const asked = Promise.withResolvers<void>();
  let isStalled = true;
  await addModelSource(t, owner, {
    // This function runs in the test's process and outlives the kill, so switching isStalled is
    // enough to make the model answer the restarted server.
    otherwise({ body }) {
      const { messages = [], tools } = body as { messages?: { role: string }[]; tools?: unknown };
      if (tools && messages.at(-1)?.role === "tool") return { text: "好。" };
      if (tools) return { toolCalls: [{ name: "learn_support_knowledge", arguments: {} }] };
      asked.resolve();
      return isStalled ? { end: "stall" } : { text: '{"question":"Do you ship to France?","answer":"Yes, we do."}' };
    },
  });
  await deliverHistory(await connectMailbox(owner, world()));
  const learn = () => dataOf(support.post("/v1/matters", { brief: "把以前的邮件学一遍" }));
  const jobs = async () => (await dataOf(owner.get<{ items: ImportView[] }>("/v1/knowledge/imports"))).items;

  await learn();
  await asked.promise;
  await server.kill();
  isStalled = false;
  await server.restart();
  // The restarted server has to close the job that the kill left running, as failed and with a
  // summary that tells the person to ask again.
  const [cutOff] = await jobs();
  assert.deepEqual([cutOff?.state, cutOff?.learned], ["failed", 0]);
  assert.match(cutOff?.summary ?? "", /再让我学一次就行/);

  // The first repeat learns the one answer that was lost, the second finds it already proposed.
  for (const learned of [1, 0]) {
    const before = new Set((await jobs()).map(({ id }) => id));
    await learn();
    // Ids noted before the request keep the failed job and earlier rounds from being taken for the
    // new one.
    const job = await until(async () => (await jobs()).find(({ id, state }) => !before.has(id) && state !== "running"));
    assert.deepEqual([job.state, job.learned], ["done", learned], job.summary);
  }
  const { items } = await dataOf(owner.get<{ items: ApprovalItem[] }>("/v1/approvals?kind=knowledge_batch"));
  assert.equal(items.length, 1);
});

test("two lessons that land at once are asked about once each", async (t) => {
  const server = await startTestServer(t);
  const { workspace_id, person_id } = server.owner;
  const { learner } = await server.inside.brands.forWorkspace(workspace_id).use(supportLearning);
  // Each lesson gets its own empty set of seen questions, so neither knows of the other. The
  // answers are made from the question's length, "15 cm." and "12 cm.", which keeps them
  // different.
  const lessons = ["How tall is it?", "Is it vegan?"].map((question) =>
    shadowCandidatesFrom([{ question, answer: `${question.length} cm.` }], {
      seen: new Set(),
      ref: "shadow:1",
      at: server.now(),
      intent: "pre_sales",
    }),
  );
  await Promise.all(lessons.map((lesson) => learner.landShadow({ workspace_id, person_id }, lesson)));
  // Two cards with one item each: neither landing may overwrite the other, and neither question
  // may be asked on both cards.
  const asked = openCards(server, "knowledge_batch").map(({ payload }) => membersOf(payload).items);
  assert.deepEqual(
    asked.map((items) => (Array.isArray(items) ? items.length : 0)),
    [1, 1],
  );
});
