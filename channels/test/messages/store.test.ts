import assert from "node:assert/strict";
import { test, type TestContext } from "node:test";
import { mkdtempSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import {
  detachSandboxMessages,
  MemoryMessageStore,
  pruneMessageStore,
  SANDBOX_MAILBOX,
  SqliteMessageStore,
  type MessageQuery,
} from "@plenvaro/channels/messages";
import { mail, NOW, rule, verdict } from "./samples.ts";

const KEY_A = Buffer.alloc(32, 1);
const KEY_B = Buffer.alloc(32, 2);
const OLD = "2025-01-01T00:00:00.000Z";
const STARRED = { read: true, starred: true, answered: false, draft: false };
const DRAFT = {
  id: "dft_1",
  workspace_id: "ws_1",
  account: "",
  to: [],
  cc: [],
  bcc: [],
  subject: "",
  text: "secret draft",
  attachments: [],
  updated_at: NOW,
};

/** Opens one file again and again, each time after closing it. */
function storeFile(t: TestContext) {
  const dir = mkdtempSync(join(tmpdir(), "messages-"));
  let store: SqliteMessageStore | undefined;
  t.after(() => {
    store?.close();
    rmSync(dir, { recursive: true });
  });
  return {
    bytes: () =>
      readdirSync(dir)
        .map((name) => readFileSync(join(dir, name), "latin1"))
        .join(""),
    open(atRestKey?: Uint8Array) {
      store?.close();
      store = new SqliteMessageStore({ dbPath: join(dir, "messages.sqlite"), atRestKey, clock: { now: () => NOW } });
      return store;
    },
  };
}

const ids = (records: { id: string }[]) => records.map(({ id }) => id);

test("a key seals what was written without one, and leaves no words in the file", (t) => {
  const file = storeFile(t);
  const plain = file.open();
  plain.put(mail("a"));
  plain.putDraft(DRAFT);
  plain.trustSender("ann@shop.example");
  plain.putSenderRule({ id: "sr_1", sender: "@shop.example" });
  assert.deepEqual(file.open(KEY_A).atRest, { mode: "encrypted", key: "fresh", migrated: 4, orphaned: 0, restored: 0 });
  assert.doesNotMatch(file.bytes(), /flickers|secret draft|shop\.example/);
  assert.match(file.bytes(), /pvm1:/);
  const again = file.open(KEY_A);
  assert.deepEqual([again.atRest.key, again.atRest.migrated, again.get("a")], ["ok", 0, mail("a")]);
  const keyless = file.open();
  assert.deepEqual([keyless.list(), keyless.threads(), keyless.folders()[0]?.total], [[], [], 1]);
});

test("under another key mail is set aside, and comes back into the inbox with its own", (t) => {
  const file = storeFile(t);
  file.open(KEY_A).put(mail("a"));
  const moved = file.open(KEY_B);
  assert.deepEqual([moved.atRest.key, moved.atRest.orphaned, moved.threads()], ["moved", 1, []]);
  moved.put(mail("b"));
  const back = file.open(KEY_A);
  assert.deepEqual([back.atRest.restored, back.threads().map((row) => row.thread_id)], [1, ["t_a"]]);
  back.pruneThreads({ before_ms: Date.parse(NOW) + 1, keep: () => true });
  assert.equal(back.rekey(KEY_B), 1);
  assert.deepEqual(ids(file.open(KEY_B).list()), ["a"], "what was set aside has been pruned");
});

test("queries narrow by columns and by what is sealed", () => {
  const store = new MemoryMessageStore();
  store.put(mail("a", { cc: [{ email: "bob@x.example" }], bcc: [{ email: "hidden@x.example" }], labels: ["orders"] }));
  store.put(mail("b", { flags: STARRED, folder: "Archive", folder_kind: "archive", date: OLD }));
  store.put(
    mail("c", { triage: verdict({ suggested_route: "kol" }), date: "unreadable", received_at: "2026-01-01T00:00:00Z" }),
  );
  const cases: [MessageQuery, string[]][] = [
    [{ q: "  ", unread: false }, ["a", "c", "b"]],
    [{ limit: 1 }, ["a"]],
    [{ q: "BOB@" }, ["a"]],
    [{ q: "hidden" }, []],
    [{ label: "orders" }, ["a"]],
    [{ unread: true }, ["a", "c"]],
    [{ starred: true }, ["b"]],
    [{ folder_kind: "archive" }, ["b"]],
    [{ pending_route: true }, ["c"]],
    [{ account: "other@x.example" }, []],
  ];
  for (const [query, wanted] of cases) {
    assert.deepEqual(ids(store.list(query)), wanted, JSON.stringify(query));
    assert.deepEqual(
      store.threads(query).map((row) => row.last_message_id),
      wanted,
      JSON.stringify(query),
    );
  }
});

test("paging loses no mail among many of the same second", () => {
  const store = new MemoryMessageStore();
  for (let place = 0; place < 250; place += 1) store.put(mail(`m${place}`));
  const limit = Number.MAX_SAFE_INTEGER;
  assert.deepEqual(
    [store.list({ limit }).length, store.threads({ limit }).length, store.threads().length],
    [250, 250, 100],
  );
});

test("a conversation is whole, and its claim follows the latest mail from outside", () => {
  const store = new MemoryMessageStore();
  const claims = () =>
    (["unclaimed", "handed", "notice", "acked"] as const).filter((claim) => store.threads({ claim }).length > 0);
  store.put(
    mail("ours", { thread_id: "t", folder_kind: "sent", from: { email: "care@brand.example" }, text: "Try this" }),
  );
  store.put(mail("hers", { thread_id: "other", date: OLD }));
  store.update("hers", { thread_id: "t" });
  const [row, ...more] = store.threads({ q: "try this" });
  assert.deepEqual(
    [row?.count, row?.participants[0]?.name, row?.claim_message_id, row?.last_message_id, more],
    [2, "Ann", "hers", "ours", []],
  );
  assert.deepEqual(claims(), ["unclaimed"]);
  store.update("hers", { triage: verdict({ needs_reply: false }) });
  assert.deepEqual(claims(), ["notice"]);
  store.update("hers", { handled: { as: "notice", by: "p_1", at: NOW } });
  assert.deepEqual(claims(), ["acked"]);
  store.update("hers", { handled: { as: "position", position_id: "pr", by: "p_1", at: NOW, by_ai: true } });
  assert.deepEqual(store.threads({ claim: "handed" })[0]?.ai_hand, {
    guessed: true,
    message_id: "hers",
    position_id: "pr",
    confidence: 0.9,
  });
});

test("only a brand's own label can be deleted, and it leaves its messages", () => {
  const store = new MemoryMessageStore();
  store.putLabel({ id: "vip", name_zh: "贵宾" });
  store.putLabel({ id: "orders", name_zh: "mine now" });
  store.put(mail("a", { labels: ["vip", "orders"] }));
  assert.deepEqual(
    ["orders", "missing", "vip"].map((id) => store.deleteLabel(id)),
    [false, false, true],
  );
  assert.deepEqual(store.get("a")?.labels, ["orders"]);
});

test("an older revision of a rule doesn't overwrite a newer one", () => {
  const store = new MemoryMessageStore();
  store.putMessageRule(rule("r", [], [], { revision: 2, name: "newer" }));
  assert.equal(store.putMessageRule(rule("r", [], [])), false);
  assert.equal(store.messageRules()[0]?.name, "newer");
});

test("pruning takes whole stale conversations and counts why others stay", () => {
  const store = new MemoryMessageStore();
  const attachments = [{ id: "1", name: "a.pdf", mime: "application/pdf", size: 1, ref: "raw_2" }];
  store.put(mail("gone", { date: OLD, raw_ref: "raw_1", attachments }));
  store.putDigestLine({ message_id: "gone", rule_id: "r", day: "2025-01-01" });
  store.put(mail("star", { date: OLD, flags: STARRED }));
  store.putDraft({ ...DRAFT, thread_id: "t_star" });
  store.put(mail("cited", { date: OLD, message_id: "<cited>" }));
  store.put(mail("chased", { date: OLD }));
  store.put(mail("early", { date: OLD, thread_id: "alive" }));
  store.put(mail("late", { thread_id: "alive" }));
  const prune = (retention_days: number) =>
    pruneMessageStore(store, {
      retention_days,
      now_ms: Date.parse(NOW),
      referenced: new Set(["<cited>"]),
      keepThread: (id) => id === "t_chased",
    });
  assert.equal(prune(0).messages, 0);
  assert.deepEqual(prune(30), {
    retention_days: 30,
    threads: 1,
    messages: 1,
    kept: { referenced: 1, starred: 1, draft: 0, follow_up: 1 },
    raw_refs: ["raw_1", "raw_2"],
  });
  assert.deepEqual([store.list().length, store.digestLines("2025-01-01")], [5, []]);
});

test("a conversation with a mail that can't be opened is never pruned", (t) => {
  const file = storeFile(t);
  file.open(KEY_A).put(mail("sealed", { date: OLD, thread_id: "t" }));
  const keyless = file.open();
  keyless.put(mail("plain", { date: OLD, thread_id: "t" }));
  assert.deepEqual(keyless.pruneThreads({ before_ms: Date.parse(NOW), keep: () => false }), []);
});

test("rehearsed mail moves to the sandbox, and what that refuses stays", () => {
  const [store, sandbox] = [new MemoryMessageStore(), new MemoryMessageStore()];
  store.put(mail("real"));
  store.put(mail("refused", { account: SANDBOX_MAILBOX }));
  store.put(mail("answer", { from: { email: "creator@sandbox.invalid" } }));
  const report = detachSandboxMessages(store, {
    put: (record) => (record.id === "refused" ? assert.fail("full") : sandbox.put(record)),
  });
  assert.deepEqual(report, { moved: 1, under_real_account: 1, threads: 1 });
  assert.deepEqual([ids(store.list()).sort(), ids(sandbox.list())], [["real", "refused"], ["answer"]]);
});
