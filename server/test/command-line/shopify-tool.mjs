#!/usr/bin/env node
// Stands in for the Shopify command-line tool. It is as strict about commands and flags, writes down how it was run, and
// prints what lies ready for it in `answers.json`.
import { spawn } from "node:child_process";
import { appendFileSync, existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";

/**
 * Maps a command's words to the flags it accepts. A `=` at the end marks a flag that takes a
 * value, and an empty list accepts none.
 */
const COMMANDS = {
  version: [],
  "auth login": [],
  "config autoupgrade off": [],
  "theme pull": ["--live", "--theme=", "--only=", "--path="],
  "theme duplicate": ["--theme=", "--name=", "--force", "--json"],
  "theme rename": ["--theme=", "--name="],
  "theme push": ["--unpublished", "--theme=", "--json"],
  "theme check": ["--output="],
};

const args = process.argv.slice(2);
/**
 * The command's words end at the first argument with a dash, so `theme pull --live` gives "theme
 * pull". Without flags this is -1, which also keeps the loop below from starting.
 */
const firstFlag = args.findIndex((arg) => arg.startsWith("-"));
const words = (firstFlag < 0 ? args : args.slice(0, firstFlag)).join(" ");
const allowed = COMMANDS[words];
if (!allowed) fail(`Command ${words} not found.`);
for (let index = firstFlag; index >= 0 && index < args.length; index++) {
  const flag = args[index];
  if (allowed.includes(flag)) continue;
  // The value must be an argument of its own: `--only x` passes, while `--only=x` is looked up as
  // a whole and refused.
  if (!allowed.includes(`${flag}=`)) fail(`Nonexistent flag: ${flag}`);
  const value = args[++index];
  if (value === undefined || value.startsWith("-")) fail(`Flag ${flag} expects a value`);
}

const { HOME = "", SHOPIFY_FLAG_STORE: store, SHOPIFY_CLI_THEME_TOKEN: token, CI } = process.env;
const ready = join(HOME, "answers.json");
const answers = existsSync(ready) ? JSON.parse(readFileSync(ready, "utf8")) : {};
if (existsSync(HOME)) {
  // Only the names of the server's variables are recorded, which is enough for a test to see that
  // one came through.
  const leaked = Object.keys(process.env).filter((name) => name.startsWith("PLENVARO_"));
  const run = { args, cwd: process.cwd(), store, token, CI, leaked };
  appendFileSync(join(HOME, "runs.jsonl"), `${JSON.stringify(run)}\n`);
}

if (words === "version") console.log("4.1.0");
else if (words === "auth login") login();
else if (answers[words]) {
  const { stdout = "", stderr = "", code = 0 } = answers[words];
  process.stdout.write(stdout);
  process.stderr.write(stderr);
  // Setting the code lets the process end by itself once its output is written; `process.exit`
  // could cut off what is still on its way into a pipe.
  process.exitCode = code;
}

function login() {
  if (CI) fail("Authorization is required, but the current environment does not support interactive prompts.");
  console.log("To run this command, log in to Shopify.\nUser verification code: \u001B[1mABCD-EFGH\u001B[0m");
  process.stdout.write("Press any key to open the login page on your browser");
  process.stdin.once("data", () => {
    console.log("\nOpened link to start the auth process: https://accounts.shopify.com/activate?code=ABCD-EFGH.");
    // A child that runs until it is killed. Both process ids are written down, so that it can be
    // checked whether either is left over.
    const helper = spawn(process.execPath, ["-e", "setInterval(() => {}, 1000)"], { stdio: "ignore" });
    writeFileSync(join(HOME, "pids.json"), JSON.stringify([process.pid, helper.pid]));
    const timer = setInterval(() => {
      if (!existsSync(join(HOME, "answer"))) return;
      clearInterval(timer);
      helper.kill();
      const answer = readFileSync(join(HOME, "answer"), "utf8");
      // The content must be exactly "yes". Anything else, even with a line break added, is printed
      // as the error and ends the run with 2.
      if (answer !== "yes") fail(answer);
      mkdirSync(join(process.env.XDG_CONFIG_HOME, "shopify"), { recursive: true });
      writeFileSync(join(process.env.XDG_CONFIG_HOME, "shopify", "session"), "a login");
      process.exit(0);
    }, 20);
  });
}

function fail(message) {
  console.error(message);
  process.exit(2);
}
