/*
 * Drives the Shopify theme operations against a Node script that plays the command-line tool, so
 * arguments, environment and exit codes pass through real processes. Each test gets its own
 * scratch home from `themeWork`: `answer` writes there what the tool will print, the tool appends
 * a record of its run, and `last` reads the newest record back. An answer therefore has to be
 * written before the operation that needs it. The last three tests go without that setup and check
 * the link filter, the text helpers and the long-running spawn directly.
 */
import assert from "node:assert/strict";
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { describe, test } from "node:test";
import { fileURLToPath } from "node:url";
import type { Variables } from "@plenvaro/core/command-line";
import { createShopifyTheme, defaultRun, defaultSpawn } from "../../src/command-line/index.ts";
import { identityChallengeOf } from "../../src/command-line/shopify-theme/identity-challenge.ts";
import { MAX_LISTED_ISSUES, partialPushText } from "../../src/command-line/shopify-theme/push.ts";
import { toThemeSummary } from "../../src/command-line/shopify-theme/theme-summary.ts";
import { type Scope, scratchDirectory, until } from "../../src/testing/index.ts";

const shop = "lamps.myshopify.com";
const TOKEN = "shptka_0123456789abcdef0123456789abcdef";
/**
 * Node itself is the command and the script its first argument, so the script needs no executable
 * bit. The path is resolved from this module, because the tool is run in other working
 * directories.
 */
const TOOL = { command: process.execPath, prefix: [fileURLToPath(new URL("shopify-tool.mjs", import.meta.url))] };

interface Answer {
  stdout?: string;
  stderr?: string;
  code?: number;
}

/** `answer` has the tool print something; `last` is how it was run last. */
function themeWork(scope: Scope, cli = TOOL) {
  const home = scratchDirectory(scope);
  // Beside PATH only HOME is given, which is where the tool looks for its answers and leaves its
  // records.
  const env: Variables = { HOME: home, PATH: process.env.PATH };
  const events: unknown[] = [];
  const theme = createShopifyTheme({
    workdir: join(home, "themes"),
    env: async () => env,
    tokenOf: async () => TOKEN,
    run: defaultRun(() => cli),
    // Events are kept as pairs in the order they come, so a test can compare their content and
    // also count them to show that a failure added none.
    emit: (type, payload) => events.push([type, payload]),
  });
  // Replaces the whole file, so one command has an answer at a time, and that answer stays for
  // later runs until the next call. A string is printed as it stands, which allows noise around
  // the JSON; anything else is encoded first.
  const answer = (words: string, { stdout, ...rest }: Omit<Answer, "stdout"> & { stdout: unknown }): void => {
    const text = typeof stdout === "string" ? stdout : JSON.stringify(stdout);
    writeFileSync(join(home, "answers.json"), JSON.stringify({ [words]: { stdout: text, ...rest } }));
  };
  // Each run is one line of JSON. Without `trim` the line break at the end would make the last
  // element an empty string. A token that wasn't set is missing from the record and reads as
  // undefined.
  const last = (): { args: string[]; cwd: string; store: string; token?: string } => {
    return JSON.parse(readFileSync(join(home, "runs.jsonl"), "utf8").trim().split("\n").at(-1) ?? "") as never;
  };
  return { home, env, theme, events, answer, last };
}

describe("theme work", () => {
  test("the live theme is pulled in the shop's own directory, with its token", async (t) => {
    const { home, theme, last } = themeWork(t);
    const { path } = await theme.pull({ shop, only: ["config/settings_schema.json"] });
    assert.equal(path, join(home, "themes", shop));
    // No answer was prepared, so the tool prints nothing and exits with 0, which is enough for a
    // pull. Without a `theme_id` the live theme is meant, and the shop and token travel as
    // variables, not as arguments.
    assert.deepEqual(last().args, ["theme", "pull", "--live", "--only", "config/settings_schema.json"]);
    assert.deepEqual([last().cwd, last().store, last().token], [path, shop, TOKEN]);
    // The short name "lamps" is accepted as a shop, and a path that is given wins over the shop's
    // own directory.
    assert.deepEqual(await theme.pull({ shop: "lamps", theme_id: "7", path: home }), { path: home });
  });

  test("what could pass for a flag never reaches the tool", async (t) => {
    // This command can't be started, so an operation that got past its input checks would fail
    // with something other than `invalid_input`.
    const { theme } = themeWork(t, { command: "/no/such/tool", prefix: [] });
    // Covers a flag behind a space, an id that begins with a dash, an empty id, a blank name, a
    // flag among the files, and a shop that would climb out of the work directory.
    const refused = [
      theme.rename({ shop, theme_id: "7", name: " --live" }),
      theme.rename({ shop, theme_id: "-7", name: "Spring" }),
      theme.rename({ shop, theme_id: "", name: "Spring" }),
      theme.duplicate({ shop, theme_id: "7", name: "  " }),
      theme.pull({ shop, only: ["--nodelete"] }),
      theme.pull({ shop: "../../elsewhere" }),
    ];
    for (const operation of refused) await assert.rejects(operation, { code: "invalid_input" });
  });

  test("a copy is named by its id, and a cancelled one is none", async (t) => {
    const { theme, answer, events } = themeWork(t);
    const input = { shop, theme_id: "7", name: "Spring" };
    // The JSON comes after a line of progress, so the result has to be found within mixed output.
    // The numeric id 123 becomes the string "123".
    answer("theme duplicate", { stdout: `Copying…\n${JSON.stringify({ theme: { id: 123, name: "Spring (2)" } })}\n` });
    assert.deepEqual(await theme.duplicate(input), { theme_id: "123", theme_name: "Spring (2)" });
    assert.deepEqual(events, [["shopify.theme_duplicated", { shop, from: "7", theme_id: "123" }]]);
    // All four runs exit with 0, so the error code comes from the output alone. A cancelled copy
    // is refused even though it has an id, and a name without an id is not enough.
    const failures: [unknown, string][] = [
      [{ status: "cancelled", theme: { id: 123 } }, "cancelled"],
      [{ error: "Theme 7 not found" }, "not_found"],
      [{ theme: { name: "Spring" } }, "bad_output"],
      ["done", "bad_output"],
    ];
    for (const [stdout, code] of failures) {
      answer("theme duplicate", { stdout });
      await assert.rejects(theme.duplicate(input), { code });
    }
    // Still the one event of the successful copy: the four failures emitted nothing.
    assert.equal(events.length, 1);
  });

  test("a push that lost files says which copy it made, whatever its exit code", async (t) => {
    const { theme, answer } = themeWork(t);
    const made = { id: 9, name: "Spring", role: "unpublished", preview_url: `https://${shop}?preview_theme_id=9` };
    const push = () => theme.pushUnpublished({ shop, name: "Spring" });
    answer("theme push", { stdout: { theme: made } });
    assert.deepEqual(await push(), { ...made, id: "9" });

    // The path is absolute and the message holds the token. The text below must show the path
    // relative to the theme and leave the token out.
    const issues = [{ filePath: join(theme.workspaceOf(shop), "sections", "a.liquid"), message: `bad ${TOKEN}` }];
    // The second source of lost files maps a file to its messages. The 3 is not a list, so
    // `c.liquid` is reported without a reason. One issue and two errors make the 3 files in the
    // message.
    const errors = { "b.liquid": ["too long"], "c.liquid": 3 };
    answer("theme push", { stdout: { issues, theme: { ...made, errors } }, code: 1 });
    // The error carries the theme that was made, so a caller knows that a copy exists in the shop
    // although the push failed.
    await assert.rejects(push(), ({ code, message, pushed }: Error & { code: string; pushed: { id: string } }) => {
      assert.deepEqual([code, pushed.id], ["partial_push", "9"]);
      assert.match(
        message,
        /^部分文件没传上去（3 个）：\n- sections\/a\.liquid：bad .*\n- b\.liquid：too long\n- c\.liquid\n/,
      );
      assert.equal(message.includes(TOKEN), false);
      // `assert.rejects` takes a validation function's result as its verdict, so it has to return
      // true.
      return true;
    });
    // Nothing on stdout can be read as a theme, so the failure is classified by what stderr says.
    answer("theme push", { stdout: "[info] nothing", stderr: "fetch failed", code: 1 });
    await assert.rejects(push(), { code: "network" });
  });

  test("a check's findings have paths inside the theme, and a crash isn't a report", async (t) => {
    const { theme, answer, events, last } = themeWork(t);
    const offense = { check: "MissingAsset", severity: 0, message: "gone", start_row: 4 };
    const path = join(theme.workspaceOf(shop), "layout", "theme.liquid");
    // Exit code 1 with a readable report is a result and not a failure; it only means that
    // something was found.
    answer("theme check", { stdout: [{ path, offenses: [offense] }], code: 1 });
    assert.deepEqual(await theme.check({ shop }), {
      errors: 1,
      warnings: 0,
      offenses: [{ path: "layout/theme.liquid", check: "MissingAsset", severity: "error", message: "gone", line: 5 }],
    });
    // A check is run without the shop's token, yet it emits an event.
    assert.deepEqual([last().token, events.length], [undefined, 1]);
    answer("theme check", { stdout: "Segmentation fault", code: 139 });
    await assert.rejects(theme.check({ shop }), { code: "failed", detail: "Segmentation fault" });
  });

  test("a demand to confirm who somebody is stops the work with its link", async (t) => {
    const { theme, answer } = themeWork(t);
    const url = "https://accounts.shopify.com/verify?id=1";
    // The run exits with 0, so the demand is recognised by its text.
    answer("theme rename", { stdout: `Please verify your identity at ${url} in a browser.` });
    await assert.rejects(theme.rename({ shop, theme_id: "7", name: "Spring" }), {
      code: "verify_needed",
      verify_url: url,
    });
  });

  test("a missing tool is a state, with what installs it", async (t) => {
    assert.equal((await themeWork(t).theme.status()).version, "4.1.0");
    const { theme } = themeWork(t, { command: "no-such-tool", prefix: [] });
    const { installed, install_command } = await theme.status();
    assert.deepEqual([installed, install_command], [false, "npm install -g @shopify/cli@latest"]);
    await assert.rejects(theme.pull({ shop }), { code: "cli_missing", install_command });
  });
});

test("only a link of Shopify's is shown for a confirmation", () => {
  const ask = "To go on, Verify your identity: ";
  // Undefined means that no confirmation is asked for; an empty object means that one is, but
  // without an acceptable link. A link broken over two lines is joined again, so `a/` and `b?c=1`
  // give `/a/b?c=1`, while escape codes and closing punctuation are cut off. The last two hosts
  // merely begin with shopify.com: one goes on into another domain, the other has it as the user
  // name before the `@`.
  const cases: [string, unknown][] = [
    ["all is well, see https://shopify.com/x", undefined],
    [`${ask}now`, {}],
    [`${ask}https://shopify.com/a/\n  b?c=1 in a\nbrowser`, { url: "https://shopify.com/a/b?c=1" }],
    [`${ask}\u001B[4mhttps://${shop}/admin).\u001B[0m`, { url: `https://${shop}/admin` }],
    [`${ask}https://${shop}/admin)"`, { url: `https://${shop}/admin` }],
    [`${ask}https://shopify.com.evil.example/ in a browser`, {}],
    [`${ask}https://shopify.com@evil.example/ in a browser`, {}],
  ];
  for (const [text, challenge] of cases) assert.deepEqual(identityChallengeOf(text, shop), challenge, text);
});

test("a theme's row and the list of lost files keep their form", () => {
  // Without a name the id stands in for it. Without an id, as in the next case, there is no row at
  // all.
  assert.deepEqual(toThemeSummary({ id: 123 }), { id: "123", name: "123", role: "unpublished" });
  assert.equal(toThemeSummary({ name: "x" }), undefined);
  const text = (count: number) => partialPushText("1", Array(count).fill({ path: "", message: "" }));
  // The limit itself is still listed in full; one more brings the line that counts the rest, here
  // 1.
  assert.equal(text(MAX_LISTED_ISSUES).includes("……另外还有"), false);
  assert.match(text(MAX_LISTED_ISSUES + 1), /- （没说是哪个文件）\n……另外还有 1 个没列出\n/);
});

test("a run that goes on gives its lines, and ends as a failure unless it was stopped", async (t) => {
  const home = scratchDirectory(t);
  mkdirSync(join(home, "work"));
  const options = { cwd: join(home, "work"), env: { PATH: process.env.PATH } };
  const start = (script: string) =>
    defaultSpawn(() => ({ command: process.execPath, prefix: ["-e"] }))([script], options);
  // "rest" has no line break, so it shows whether an unfinished last line is delivered too. The
  // interval keeps the process alive until somebody ends it.
  const idle = "console.log(process.pid + '\\nsecond'); process.stdout.write('rest'); setInterval(() => {}, 1000)";
  const linesOf = (run: ReturnType<typeof start>) => {
    const lines: string[] = [];
    run.onLine((line) => lines.push(line));
    return lines;
  };

  const stopped = start(idle);
  const lines = linesOf(stopped);
  // Stopping any earlier could end the script before it has printed.
  await until(() => lines[1] === "second");
  stopped.stop();
  assert.equal(await stopped.done, 0);
  assert.equal(lines[2], "rest");

  const killed = start(idle);
  // `pid` is the growing array of lines, and its first entry is the process id that the script
  // printed.
  const [pid] = [linesOf(killed)];
  await until(() => pid.length > 0);
  // Killed from outside and not through `stop`, the same script counts as failed: 1 instead of 0.
  process.kill(Number(pid[0]), "SIGKILL");
  assert.equal(await killed.done, 1);
  assert.equal(await start("process.exit(3)").done, 3);
  // A command that can't be started resolves to -1 and doesn't reject.
  assert.equal(await defaultSpawn(() => ({ command: "no-such-tool", prefix: [] }))([], options).done, -1);
});
