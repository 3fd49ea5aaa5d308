/*
 * Turns old mail threads into suggestions for the knowledge base. Bulk mail and quoted text are
 * recognised first, then answered questions are grouped by category, a prompt is written for each
 * cluster, and the model's reply is parsed into a candidate. Each step is checked by itself, and
 * the last test runs one cluster through prompt, summary and candidate.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import {
  clusterHistory,
  type HistoryMail,
  type HistoryPair,
  historyCandidate,
  historyPrompt,
  isBulkMail,
  parseHistorySummary,
  stripQuoted,
} from "../../src/learning/index.ts";

// A "list-id" header counts by being there, even when empty, while "auto-submitted" is judged by
// its value, where "no" in any case or spacing means a normal mail.
test("bulk mail is told by its headers, its sender or its kind", () => {
  const mail = { from: { email: "ann@example.com" }, headers: {} };
  for (const [more, bulk] of [
    [{}, false],
    [{ headers: { "list-id": "" } }, true],
    [{ headers: { "auto-submitted": " No " } }, false],
    [{ headers: { "auto-submitted": "auto-replied" } }, true],
    [{ headers: { precedence: " Bulk" } }, true],
    [{ from: { email: "no-reply@shop.example" } }, true],
    [{ kind: "marketing" }, true],
  ] as [Partial<HistoryMail>, boolean][]) {
    assert.equal(isBulkMail({ ...mail, ...more }), bulk, JSON.stringify(more));
  }
});

// A line that starts with "From:" only cuts the mail in the right place: at the very top it is the
// writer's own text. Line ends come out as a plain \n.
test("a reply ends where it quotes an older mail", () => {
  for (const [text, own] of [
    ["From: here on\r\nYes.\r\n\r\nFrom: Ann\r\nHi", "From: here on\nYes."],
    ["> Is it?\nYes.\nOn Mon, 5 Oct 2026, Ann wrote:\nHi", "Yes."],
    ["好的\n在 2026年10月5日，Ann 写道：\n你好", "好的"],
    ["Yes.\n --- Original Message --- \nHi", "Yes."],
    ["Yes.\n______\nHi", "Yes."],
  ] as const) {
    assert.equal(stripQuoted(text), own);
  }
});

/**
 * The thread id is the first letter of the question and the index, so three refund questions give
 * C0 to C2, each a day later than the one before.
 */
const pairs = (count: number, question: string, answer = "Unused items can be returned."): HistoryPair[] =>
  Array.from({ length: count }, (_, index) => ({
    question,
    human_answer: answer,
    at: `2026-10-${10 + index}T10:00:00.000Z`,
    thread_id: `${question.slice(0, 1)}${index}`,
  }));

test("what colleagues answered often becomes a cluster", () => {
  const clusters = clusterHistory([
    ...pairs(3, "Warranty for the lamp?"),
    ...pairs(3, "Can I get a refund?"),
    ...pairs(2, "Is it in stock?"),
    ...pairs(9, "Good morning!"),
    ...pairs(9, "Do you ship to France?", "I'll check and get back to you."),
  ]);
  // Two stock questions are too few for a cluster, and nine greetings or nine put-off answers
  // teach nothing however often they occur. Threads are listed newest first, and the result
  // doesn't follow the input order.
  assert.deepEqual(
    clusters.map(({ category, thread_ids }) => [category, thread_ids]),
    [
      ["returns_refunds", ["C2", "C1", "C0"]],
      ["warranty", ["W2", "W1", "W0"]],
    ],
  );
  // A maximum of 0 has to mean none; treating it as unset would return a cluster here.
  assert.equal(clusterHistory(pairs(1, "Can I get a refund?"), { minClusterSize: 1, maxClusters: 0 }).length, 0);
});

test("a summary becomes a candidate that is never certain", () => {
  // With 25 pairs the limits show: the prompt names all 25 but carries 8 examples, and the
  // candidate's reference lists 20 threads.
  const [cluster] = clusterHistory(pairs(25, "Can I get a refund?"));
  assert.ok(cluster);
  const { instruction, examples } = historyPrompt(cluster);
  assert.ok(instruction.startsWith("下面是 25 封历史邮件里") && instruction.endsWith('就说"按具体情况"。'));
  assert.equal(examples.length, 8);

  // The JSON sits between other words, as models often write it, and holds a confidence in percent
  // and a stage that doesn't exist.
  const reply = '好的：{"question":"Refunds?","answer":"Unused items can be returned.","confidence":95,"stage":"x"} 完';
  const summary = parseHistorySummary(reply);
  assert.ok(summary);
  assert.equal(summary.confidence, 0.95);
  const candidate = historyCandidate(cluster, summary, "2026-10-17T10:00:00.000Z");
  // 95 is read as 0.95 and then capped at 0.9, the unknown stage falls back to "both", and the
  // category comes from the cluster because the reply has none.
  assert.deepEqual([candidate?.confidence, candidate?.stage, candidate?.category], [0.9, "both", "returns_refunds"]);
  assert.equal(candidate?.provenance.ref.split(",").length, 20);
  assert.equal(historyCandidate(cluster, { ...summary, answer: "不清楚" }, ""), undefined);
  // Undefined covers broken JSON, a list, a blank question and an absent answer alike, so a caller
  // needs only one check.
  for (const bad of ["", "{", "[1]", '{"question":" ","answer":"x"}', '{"question":"x"}']) {
    assert.equal(parseHistorySummary(bad), undefined, bad);
  }
});
