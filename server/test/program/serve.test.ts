/*
 * Runs the serve command as a child process and checks it from outside, through its exit code,
 * printed output, files and HTTP answers. Each test makes its own Computer, because up to four run
 * at the same time. A server comes either from serve, which also gives clients to call it with, or
 * from run, which hands back the bare process. Several tests stop a server and start another on
 * the same directory to see what was kept.
 */
import assert from "node:assert/strict";
import { existsSync, globSync, readdirSync, readFileSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { describe, test } from "node:test";
import { pathToFileURL } from "node:url";
import { makeKey } from "../../src/secrets/secrets-key.ts";
import { Computer, cookieOf, dataOf, until, type WatchedProcess } from "../../src/testing/index.ts";

interface Me {
  person: { id: string };
  assignments: { id: string; role_id: string }[];
}

/**
 * Waits for the exit before reading, so that the output is complete. The first pattern allows one
 * prefixed line and nothing after it, so a stack trace or a second message fails even when the
 * expected text is there.
 */
async function assertRefused(start: WatchedProcess, message: RegExp): Promise<void> {
  assert.equal(await start.ended, 1);
  assert.match(start.output(), /^\[plenvaro\] [^\n]+\n$/);
  assert.match(start.output(), message);
}

function filesBelow(directory: string): string[] {
  const entries = globSync("**/*", { cwd: directory }).map((name) => join(directory, name));
  return entries.filter((path) => statSync(path).isFile());
}

describe("plenvaro serve", { concurrency: 4 }, () => {
  test("starts from nothing, and its link signs the owner in once", async (t) => {
    const computer = new Computer(t);
    const program = await computer.serve();
    const owner = await program.signIn();
    assert.deepEqual(
      (await dataOf(owner.get<Me>("/v1/me"))).assignments.map(({ role_id }) => role_id),
      ["common.owner"],
    );
    assert.equal((await program.stranger.post("/v1/auth/verify", { token: await program.entryToken() })).status, 401);
    assert.match(await (await program.stranger.fetch("/")).text(), /还没有安装工作台/);
    assert.ok(program.process.output().includes(computer.dataDir));

    // The mask drops the file type bits: a directory's full mode is 0o40700, and 0o700 is left.
    assert.equal(statSync(computer.dataDir).mode & 0o777, 0o700);
    for (const file of filesBelow(computer.dataDir)) assert.equal(statSync(file).mode & 0o777, 0o600, file);
    const made = JSON.parse(readFileSync(join(computer.dataDir, "keys.json"), "utf8")) as Record<string, string>;
    for (const key of [made.session_key, made.secrets_key]) assert.ok(key && !program.process.output().includes(key));
    assert.equal(await program.process.kill("SIGINT"), 0);

    // The second start must read keys.json back instead of making new keys, or the session key
    // read above would be refused.
    const again = await computer.serve();
    assert.equal((await again.stranger.post("/v1/auth/session", { key: made.session_key })).status, 200);
    assert.equal(await again.process.kill("SIGTERM"), 0);
  });

  test("holds its directory until it is killed, and writes down no given key and no cookie", async (t) => {
    const computer = new Computer(t);
    const keys = { PLENVARO_SESSION_KEY: "any text will do 会话", PLENVARO_SECRETS_KEY: makeKey() };
    const first = await computer.serve(keys);
    const refusal = await first.stranger.post("/v1/auth/session", { key: "another" });
    assert.deepEqual([refusal.status, refusal.error?.message], [401, "会话密钥不对"]);
    const cookie = cookieOf(await first.stranger.post("/v1/auth/session", { key: keys.PLENVARO_SESSION_KEY }));
    const me = await dataOf(first.stranger.with({ cookie }).get<Me>("/v1/me"));

    await assertRefused(computer.run(["serve"], keys), /正被另一个 Plenvaro 服务使用/);
    // Another directory but the first server's port, so the port is the one thing left to clash.
    const elsewhere = { PLENVARO_DATA_DIR: join(computer.home, "other"), PLENVARO_PORT: new URL(first.url).port };
    await assertRefused(computer.run(["serve"], elsewhere), /端口 \d+ 已被占用/);
    assert.equal((await first.stranger.get("/v1/health")).status, 200);

    await first.process.kill();
    // With the same keys and directory, the new process must accept the cookie that the killed one
    // gave out, and answer with the same person and assignments.
    const second = await computer.serve(keys);
    assert.deepEqual(await dataOf(second.stranger.with({ cookie }).get<Me>("/v1/me")), me);
    await second.process.kill();

    const output = first.process.output() + second.process.output();
    assert.doesNotMatch(output, /plenvaro-enter/);
    const kept = Buffer.concat([
      Buffer.from(output),
      ...filesBelow(computer.dataDir).map((file) => readFileSync(file)),
    ]);
    for (const secret of [...Object.values(keys), cookie.split("=")[1] ?? ""])
      assert.ok(!kept.includes(secret), secret);
    // The key is given as hex text, so its raw bytes are looked for as well.
    assert.ok(!kept.includes(Buffer.from(keys.PLENVARO_SECRETS_KEY, "hex")));

    // This directory was filled under a given secrets key. A start without one must stop there,
    // and must not leave a fresh keys.json that does not belong to the data.
    await assertRefused(computer.run(["serve"]), /PLENVARO_SECRETS_KEY/);
    assert.equal(existsSync(join(computer.dataDir, "keys.json")), false);
  });

  test("refuses a bad setting before it touches anything", async (t) => {
    const computer = new Computer(t);
    // A row without a message just expects the variable's name in the output: 80a must lead to a
    // line with PLENVARO_PORT. The pattern for the short key has a negative lookahead, which fails
    // if the refusal repeats the value.
    const cases: [variable: string, value: string, message?: RegExp][] = [
      [
        "PLENVARO_BIND_HOST",
        "192.168.1.5",
        /只接受 127.0.0.1 \/ ::1 \/ 0.0.0.0 \/ ::（拿到的是 192.168.1.5）。要限制谁能连/,
      ],
      ["PLENVARO_LOGIN_MODE", "Local", /只接受 shared 或 auto（拿到的是 local）/],
      ["PLENVARO_PORT", "80a"],
      ["PLENVARO_PORT", "65536"],
      ["PLENVARO_SECRETS_KEY", "too-short", /^(?!.*too-short).*必须是 32 字节密钥/],
      ["PLENVARO_HALT", "outbound,everything"],
      ["PLENVARO_HALT_FILE", computer.home],
      ["PLENVARO_STATIC_DIR", "missing"],
      ["PLENVARO_SERVER_URL", "example.com"],
      ["PLENVARO_BLOB_URL", "https://example.com/bucket", /PLENVARO_BLOB_ACCESS_KEY_ID/],
      ["PLENVARO_CHAT_CONTEXT_WINDOW", "32k"],
      ["PLENVARO_DATA_DIR", "/dev/null/data"],
    ];
    for (const [variable, value, message = new RegExp(variable)] of cases) {
      await assertRefused(computer.run(["serve"], { [variable]: value }), message);
    }
    assert.equal(await computer.run(["sevre"]).ended, 1);
    // A home that is still empty after these refusals shows that settings are checked before a
    // directory or key is made.
    assert.deepEqual(readdirSync(computer.home), []);
  });

  test("makes no new key in place of a damaged file of keys", async (t) => {
    const computer = new Computer(t);
    await (await computer.serve()).process.kill();
    const file = join(computer.dataDir, "keys.json");
    const text = readFileSync(file, "utf8");
    // Puts a bare x in place of the opening quote, so the file no longer parses while the key's
    // own characters are still in it.
    writeFileSync(file, text.replace('"secrets_key": "', '"secrets_key": x'));
    const start = computer.run(["serve"]);
    assert.equal(await start.ended, 1);
    assert.match(start.output(), /keys\.json\.damaged-\d+[^]*PLENVARO_SECRETS_KEY/);
    // A JSON.parse error in Node can quote the text around the bad character, which stands right
    // before the key. So the key's first eight characters are looked for, not just the whole of
    // it.
    assert.ok(!start.output().includes((JSON.parse(text) as { secrets_key: string }).secrets_key.slice(0, 8)));
  });

  test("lets the owner of a shared server in with the printed code, once", async (t) => {
    const program = await new Computer(t).serve({ PLENVARO_BIND_HOST: "0.0.0.0" });
    const code = await program.process.waitForOutput(/主人设置码：([\w-]+)（/);
    const cookie = cookieOf(await program.stranger.post("/v1/auth/setup-code", { code }));
    assert.equal((await program.stranger.with({ cookie }).get("/v1/me")).status, 200);
    assert.equal((await program.stranger.post("/v1/auth/setup-code", { code })).status, 401);
    assert.doesNotMatch(program.process.output(), /plenvaro-enter/);
  });

  test("loads none of the code that a feature imports on first need", async (t) => {
    const sources = join(import.meta.dirname, "../../src");
    // Collects the file URL of each relative path that a feature.ts passes to import(), found by
    // pattern in its source. Static imports have no parenthesis after the word and are not
    // matched.
    const lazy = globSync("**/feature.ts", { cwd: sources }).flatMap((name) => {
      const file = join(sources, name);
      const imports = readFileSync(file, "utf8").matchAll(/\bimport\("(\.[^"]+)"\)/g);
      return Array.from(imports, ([, path = ""]) => new URL(path, pathToFileURL(file)).href);
    });
    const NODE_OPTIONS = `--import=${import.meta.resolve("./fixtures/print-loaded.ts")}`;
    const program = await new Computer(t).serve({ NODE_OPTIONS });
    const loaded = () => lazy.filter((url) => program.process.output().includes(url));
    // Before signing in: the scheduler begins a second after the start.
    assert.deepEqual(loaded(), []);
    const owner = await program.signIn();
    await dataOf(owner.get("/v1/approvals"));
    // Without a hit after the sign-in, the empty list above could just mean that no URLs are
    // printed at all.
    await until(() => loaded().length > 0);
    assert.doesNotMatch(program.process.output(), /server\/src\/demo\/|stand-ins\/src\/(?:cloud|connector|runtime)\//);
  });

  test("stops at the end of its input only when it was told to", async (t) => {
    const computer = new Computer(t);
    const deaf = computer.run(["serve"]);
    deaf.child.stdin?.end();
    const url = await deaf.waitForOutput(/已启动：(\S+)\n/);
    assert.equal((await fetch(`${url}/v1/health`)).status, 200);
    await deaf.kill();

    const { process: attentive } = await computer.serve({ PLENVARO_STOP_ON_STDIN_END: "1" });
    attentive.child.stdin?.end();
    assert.equal(await attentive.ended, 0);
  });
});
