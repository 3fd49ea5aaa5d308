/*
 * Runs the shell commands from the written guide against the real demo command and checks that
 * they lead to a refund. The guide is read when the module loads, so a change to its code blocks
 * changes what is run here. Both tests start the demo as a process of its own and, once it has
 * stopped, look at what it left on disk.
 */
import assert from "node:assert/strict";
import { execFile } from "node:child_process";
import { mkdirSync, readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { promisify } from "node:util";
import type { CardView } from "@plenvaro/api";
import { Computer, until } from "@plenvaro/server/testing";

const guide = readFileSync(join(import.meta.dirname, "../../../docs/first-steps.md"), "utf8");
/**
 * Collects the sh blocks and passes over the first. The second holds the lines that the demo must
 * print itself, and the third is run right after them, so the order of blocks in the guide
 * matters.
 */
const [, lines = "", letter = ""] = guide.matchAll(/```sh\n([^]*?)```/g).map(([, block = ""]) => block);

interface Observations {
  writes: { action_id: string }[];
  orders: { id: string; financial_status: string; refunded_amount: number }[];
  sent: { to: string[]; thread_id: string; body: string }[];
}

test("the lines of the guide lead a newcomer to the first refund, and nothing leaves the computer", async (t) => {
  const computer = new Computer(t);
  const dataDir = join(computer.home, "mine");
  const temporary = join(computer.home, "tmp of mine");
  [dataDir, temporary].forEach((directory) => mkdirSync(directory));
  // Gives the demo the settings of a real installation, none of which may have an effect: the data
  // directory has to stay empty, and the unusable key mustn't stop it. The module loaded through
  // NODE_OPTIONS prints a line for each connection made.
  const demo = computer.run(["demo"], {
    TMPDIR: temporary,
    PLENVARO_DATA_DIR: dataDir,
    PLENVARO_SECRETS_KEY: "not even a key",
    PLENVARO_CLOUD_BASE_URL: "https://cloud.real.example",
    PLENVARO_DATABASE_URL: "postgres://db.real.example/plenvaro",
    QUORVANE_API_KEY: "sk-real",
    NODE_OPTIONS: `--import=${import.meta.resolve("./fixtures/print-connects.ts")}`,
  });
  const variables = await demo.waitForOutput(/^(export PLENVARO=.+)\n/m);
  assert.ok(demo.output().includes(lines), "the demo prints other lines than the guide has");

  const inShell = async (script: string): Promise<string> => {
    // The shell gets nothing but PATH from here, so the commands have to manage with what the demo
    // printed. "set -e" ends the script at the first command that fails.
    const env = { PATH: process.env.PATH };
    return (await promisify(execFile)("sh", ["-c", `set -e\n${variables}\n${script}`], { env })).stdout;
  };
  const stdout = await inShell(lines + letter);
  // The answers follow each other without a separator that can be relied on. {"data":1}{"data":2}
  // is cut between "}" and "{", and the look-around keeps both braces, so each piece is still
  // whole JSON.
  const answers = stdout.split(/(?<=\})(?=\{"data")/).map((text) => (JSON.parse(text) as { data: unknown }).data);
  const [queue, , , reply, seen, posted] = answers as [
    { items: CardView[] },
    unknown,
    unknown,
    CardView,
    Observations,
    object,
  ];
  assert.ok("threadId" in posted);
  assert.partialDeepStrictEqual(queue.items, [{ kind: "staged_change" }, { kind: "outbound_draft" }]);
  assert.deepEqual([reply.state, reply.execution], ["applied", { outcome: "demo" }]);
  assert.partialDeepStrictEqual(seen.orders, [{ id: "1001", financial_status: "refunded", refunded_amount: 59 }]);
  const { text } = (reply.payload as { body: { text: string } }).body;
  assert.deepEqual(
    seen.sent.map(({ to, body }) => [to, body]),
    [[["ann.lee@example.com"], text]],
  );

  // What left through a real mailbox would read "demo" too.
  const host = { host: "mail.real.example", port: 993, secure: true };
  const mailbox = JSON.stringify({ address: "me@real.example", password: "secret", imap: host, smtp: host });
  assert.match(await inShell(`curl -sK "$LOGIN" $PLENVARO/v1/mailboxes --json '${mailbox}'`), /演示不连别的电脑/);

  assert.equal(await demo.kill("SIGTERM"), 0);
  // Evaluated after the process has ended, when its output is complete. The set reduces repeated
  // connections to the distinct places, of which just the computer itself may remain.
  const reached = new Set(Array.from(demo.output().matchAll(/^reaching (.+)$/gm), ([, where]) => where));
  assert.deepEqual(
    [...reached].filter((where) => where !== '"127.0.0.1"'),
    [],
  );
  // Neither the data directory it was pointed to nor the temporary one may hold a file after the
  // stop.
  assert.deepEqual([readdirSync(dataDir), readdirSync(temporary)], [[], []]);
  assert.deepEqual(readdirSync(computer.home).toSorted(), ["mine", "tmp of mine"]);
});

test("a demo that is stopped before it has begun leaves nothing behind", async (t) => {
  const computer = new Computer(t);
  const demo = computer.run(["demo"], { TMPDIR: computer.home });
  // The temporary directory is the otherwise empty home, so its first entry means that the demo
  // has begun to set itself up. The signal is then sent without waiting for the printed lines.
  await until(() => readdirSync(computer.home).length > 0);
  assert.equal(await demo.kill("SIGINT"), 0);
  assert.deepEqual(readdirSync(computer.home), []);
});
