/*
 * Tests the single steps of learning and of shadow grading with plain data and hand-written
 * readers, without a server or a mailbox. The steps are planning which pages of a site to read,
 * summing up old answers, pairing questions with replies, picking shadow drafts from approvals,
 * and adding up adoption counts. Each test mixes inputs that count with near misses that don't, so
 * an expected list also shows what was left out.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { ApprovalItem } from "@plenvaro/contracts";
import type { LearnerMail } from "../../src/knowledge/imports/mail-look-back.ts";
import { historyPairs } from "../../src/support/learning/history-pairs.ts";
import { learnFromHistory } from "../../src/support/learning/learn-from-history.ts";
import { planSite } from "../../src/support/learning/site-plan.ts";
import { shadowDraftsFromApprovals } from "../../src/support/shadow-qa/pairs.ts";
import { adoptionOfAssignments } from "../../src/support/shadow-qa/report.ts";

test("each site gets its share of the pages, and one that can't be read none", async () => {
  // Nine links are more than one site's share, so the cut shows in the plan.
  const html = Array.from({ length: 9 }, (_, page) => `<a href="/help/${page}">`).join("");
  const asked: string[] = [];
  const read = {
    async page(url: string) {
      if (url.includes("down")) throw new Error("down");
      // The first site has moved to its www host and its page has no links, so its further pages
      // can come from the sitemap alone.
      return url.includes("//a.") ? { html: "", url: url.replace("//a.", "//www.a.") } : { html };
    },
    async sitemap(url: string) {
      asked.push(url);
      const { origin, pathname } = new URL(url);
      // A sitemap index with four parts. Only the first part yields a page; the others throw,
      // which must not end the planning.
      if (pathname === "/sitemap.xml" && origin.includes("www.a"))
        return [1, 2, 3, 4].map((part) => `<loc>${origin}/${part}.xml</loc>`).join("");
      if (pathname === "/1.xml") return `<loc>${origin}/faq</loc>`;
      throw new Error("none");
    },
  };
  const { planned, entries } = await planSite(
    ["a.example", "b.example", "down.example", "ftp://x", "a.example"],
    read,
    10,
  );
  // A limit of 10 over three different web sites gives 3 pages each. The second site fills its
  // share with the home page and two of its nine links. The first has just two pages to offer, and
  // what it or the unreachable site leaves unused isn't passed on.
  assert.deepEqual(planned, [
    "https://www.a.example/",
    "https://www.a.example/faq",
    "https://b.example/",
    "https://b.example/help/0",
    "https://b.example/help/1",
  ]);
  // Entries go by the address that was asked for, not by the www address it led to. The repeated
  // site appears once, the unreachable and the ftp one not at all.
  assert.deepEqual([...entries.keys()], ["https://a.example/", "https://b.example/"]);
  // The fourth part of the index must not even be requested.
  assert.ok(!asked.some((url) => url.endsWith("/4.xml")));
});

test("learning from mail keeps what it has when it is told to stop", async () => {
  // Three questions on three days give nine pairs, which fall into three categories.
  const pairs = ["Can I get a refund?", "Do you ship to France?", "Is there a warranty?"].flatMap((question) =>
    [1, 2, 3].map((day) => ({
      question,
      human_answer: "Yes, of course we do.",
      at: `2026-10-0${day}`,
      thread_id: "t",
    })),
  );
  const progress: number[][] = [];
  let calls = 0;
  const learned = await learnFromHistory({
    pairs,
    at: "2026-10-17T10:00:00.000Z",
    summarize: async () => {
      calls += 1;
      return { question: "Refunds?", answer: "Unused items can be returned." };
    },
    // Turns false after the first summary, so one candidate is kept and the two remaining
    // categories are reported as stopped.
    shouldContinue: () => calls < 1,
    onProgress: (...step) => progress.push(step),
  });
  assert.equal(learned.candidates.length, 1);
  assert.deepEqual(learned.skipped, [
    { category: "shipping", reason: "stopped" },
    { category: "warranty", reason: "stopped" },
  ]);
  // Progress still ends at 3 of 3, although two categories were skipped.
  assert.deepEqual(progress, [
    [0, 3],
    [3, 3],
  ]);
});

test("only what a colleague sent answers a customer's mail", () => {
  // The id is also the text and the minute of the date, so the pairs below can be read as
  // positions in time.
  const mail = (id: string, more: Partial<LearnerMail>): LearnerMail => ({
    id,
    thread_id: "t",
    message_id: id,
    from: { email: "ann@customer.example" },
    subject: "",
    text: id,
    date: `2026-10-17T10:0${id}:00Z`,
    headers: {},
    ...more,
  });
  const us = { from: { email: "Care@brand.example" } };
  // The last mail comes first, so pairing has to go by date and not by the order of the list. Mail
  // 2 is of a kind that doesn't count as a question, and mail 3 has our address but no sent mark,
  // so it isn't an answer.
  const mails = [
    mail("6", { ...us, sent: true }),
    mail("1", {}),
    mail("2", { kind: "personal_other" }),
    mail("3", us),
    mail("4", { ...us, sent: true }),
    mail("5", {}),
  ];
  const read = (machine: string[]) =>
    historyPairs({ mails, machine: new Set(machine), ours: new Set(["care@brand.example"]) }).map(
      ({ question, human_answer }) => [question, human_answer],
    );
  assert.deepEqual(read([]), [
    ["1", "4"],
    ["5", "6"],
  ]);
  // With 4 written by a machine, question 1 stays without an answer. It must not take 6, which
  // answers the later question 5.
  assert.deepEqual(read(["4"]), [["5", "6"]]);
});

test("a shadow draft is a plain mail of its matter", () => {
  const card = (id: string, payload: object, more: object = {}) =>
    ({ id, created_at: "", kind: "outbound_draft", subject: { matter_id: "m" }, payload, ...more }) as ApprovalItem;
  const body = { text: "Hi" };
  // Card 1 is the one that fits. Each of the others differs from it in one point: channel, form, a
  // body that isn't an object, matter, or kind.
  const items = [
    card("1", { channel: "email", body }),
    card("2", { channel: "chat", body }),
    card("3", { channel: "email", form: "follow_up", body }),
    card("4", { channel: "email", body: "Hi" }),
    card("5", { channel: "email", body }, { subject: { matter_id: "other" } }),
    card("6", { channel: "email", body }, { kind: "staged_change" }),
  ];
  assert.deepEqual(shadowDraftsFromApprovals(items, "m"), [{ id: "1", created_at: "", subject: "", body: "Hi" }]);
});

test("adoption leaves out positions that were taken back", () => {
  const state = (accepted: number) => ({
    level: "L1" as const,
    adoption: { accepted, edited: 1, rejected: 0, since: "" },
    last_change: { at: "", reason: "" },
  });
  // Both entries of the first position are added, 2 + 3 accepted and 1 + 1 edited. The 9 of the
  // revoked one would show at once if it were counted.
  const sum = adoptionOfAssignments([
    { automation_state: { a: state(2), b: state(3) } },
    { revoked_at: "2026-10-17T10:00:00.000Z", automation_state: { a: state(9) } },
  ]);
  assert.deepEqual(sum, { accepted: 5, edited: 2, rejected: 0 });
});
