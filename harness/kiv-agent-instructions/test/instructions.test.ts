/*
 * Runs the plugin in a real harness with scripted model answers and a temporary directory that
 * holds the project and both homes. A test writes files, fakes finished tool calls with
 * `finishCall`, and runs turns; `turn` answers just the instruction text that this turn added, so
 * an empty string means there was no news. Tests that depend on disk access run once with the file
 * system service and once without it. The order of turns matters, since each one builds on what
 * the session has already been told.
 */
import assert from "node:assert/strict";
import { mkdir, mkdtemp, realpath, rename, rm, symlink, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { test, type TestContext } from "node:test";
import { agentCarrier, visibleMessagesOf } from "@quorvane-ai/kiv-agent";
import { route, say, startHarness, textOf } from "@quorvane-ai/kiv-agent-loop/testing";
import { LocalFileSystem } from "@quorvane-ai/kiv-fs-local";
import { createUserMessage, type UserMessage } from "@quorvane-ai/kiv-llm";
import { SessionId } from "@quorvane-ai/kiv-session";
import type { ToolExecution, ToolResult } from "@quorvane-ai/kiv-tools";
import * as agentInstructions from "../src/index.ts";
import { diskOf, readBounded } from "../src/disk.ts";

const KIND = "agent-instructions";

interface Setup {
  readonly cwd?: string;
  readonly config?: { readonly maxBytes?: number; readonly maxSourceBytes?: number };
  readonly hasService?: boolean;
}

/** An agent in the directory "project", which lies beside the two homes. */
async function start(t: TestContext, files: Record<string, string>, setup: Setup = {}) {
  const { cwd = "project", config, hasService = true } = setup;
  // The temporary directory may itself be reached through a link. Its real path is needed because
  // the tests compare whole paths in warnings.
  const base = await realpath(await mkdtemp(join(tmpdir(), "instructions-")));
  t.after(() => rm(base, { recursive: true }));
  const at = (path: string): string => join(base, path);
  const write = async (path: string, content: string): Promise<void> => {
    await mkdir(dirname(at(path)), { recursive: true });
    await writeFile(at(path), content);
  };
  await mkdir(at(cwd), { recursive: true });
  // The marker makes "project" the root, so the search for it stops there and doesn't climb
  // further.
  for (const [path, content] of Object.entries({ "project/.git": "", ...files })) await write(path, content);

  const { root, adapter, warnings } = await startHarness(t, {
    script: Array.from({ length: 12 }, () => ({ text: "Done" })),
    prepare: async (ctx) => {
      if (hasService) await ctx.plugin(LocalFileSystem);
      // Both homes lie in the temporary directory, so the instruction files of whoever runs the
      // tests have no influence.
      await ctx.plugin(agentInstructions, { kivHome: at("home"), agentsHome: at("agents"), ...config });
    },
  });
  const { agent } = await root.agents.create({
    sessionId: SessionId("s"),
    meta: { cwd: at(cwd) },
    agentOptions: route,
  });
  /** Runs a turn. Answers the instructions that it entered. */
  const turn = async (): Promise<string> => {
    // Counted before the turn, so that the slice below leaves out what earlier turns delivered.
    const known = visibleMessagesOf(agent.session, KIND).length;
    agent.followup(say("Go"));
    await agent.whenIdle();
    return textsOf(visibleMessagesOf(agent.session, KIND).slice(known));
  };
  const finishCall = (path: string, execution: Partial<ToolExecution> = {}, isError = false): void => {
    // Each call gets a fresh token unless the test passes one, which it must do to link a nested
    // call to its parent. The casts below are needed because only some of the fields are filled
    // in.
    const call = { name: "read", arguments: { file_path: path }, agent, signal: t.signal, token: {}, ...execution };
    root.emit("tools/result", call as ToolExecution, { isError } as ToolResult);
  };
  return { root, adapter, warnings, agent, at, write, turn, finishCall };
}

function textsOf(messages: readonly UserMessage[]): string {
  return messages.map(({ content }) => textOf(content)).join("\n");
}

/**
 * Matches the first line of all four kinds of section: "Instructions from", "Additional
 * instructions from", "Updated instructions from" and "Instructions removed".
 */
function headings(text: string): string[] {
  return text.match(/^(?:\w+ i|I)nstructions (?:from|removed): .*/gm) ?? [];
}

for (const hasService of [true, false]) {
  const disk = hasService ? "the file system service" : "the local disk";

  test(`the baseline goes from the homes down to the working directory, then only changes come (${disk})`, async (t) => {
    const files = {
      "AGENTS.md": "above the project",
      "home/AGENTS.md": "mine",
      "agents/AGENTS.md": "shared",
      "project/AGENTS.md": "root",
      "project/AGENTS.local.md": " root\n",
      "project/a/AGENTS.local.md": "root",
      "project/a/AGENTS.md/not-a-file": "",
    };
    const { turn, write, at } = await start(t, files, { cwd: "project/a", hasService, config: { maxSourceBytes: 20 } });
    // Four of the seven files are expected. One lies above the root, `a/AGENTS.md` is a directory,
    // and `AGENTS.local.md` says the same as its neighbour `AGENTS.md` once trimmed. The equal
    // text in `a` still counts, as it belongs to another directory.
    assert.deepEqual(
      headings(await turn()),
      ["$KIV_HOME/AGENTS.md", "$KIV_AGENTS_HOME/AGENTS.md", "AGENTS.md", "a/AGENTS.local.md"].map(
        (path) => `Instructions from: ${path}`,
      ),
    );
    await write("project/AGENTS.md", "root");
    // One byte over the limit of 20. The file is still there but can't be read, which must not be
    // reported as a removal.
    await write("home/AGENTS.md", "x".repeat(21));
    assert.equal(await turn(), "", "a file that was saved unchanged, or can't be read, is no news");

    // Exactly 20 bytes are still allowed, so this version arrives as an update.
    await write("home/AGENTS.md", "x".repeat(20));
    await write("project/AGENTS.local.md", "personal");
    await rm(at("agents/AGENTS.md"));
    // `AGENTS.local.md` is additional, not updated: as a duplicate it was never delivered before.
    assert.deepEqual(headings(await turn()), [
      "Instructions removed: $KIV_AGENTS_HOME/AGENTS.md",
      "Updated instructions from: $KIV_HOME/AGENTS.md",
      "Additional instructions from: AGENTS.local.md",
    ]);
    assert.equal(await turn(), "");
  });

  test(`links are followed inside the project and in the homes, but not out of the project (${disk})`, async (t) => {
    const files = {
      "private/AGENTS.md": "secret",
      "dotfiles/rules": "mine",
      "project/docs/rules": "ours",
      "home/x": "",
    };
    const { turn, at, warnings, finishCall } = await start(t, files, { hasService });
    await symlink(at("dotfiles/rules"), at("home/AGENTS.md"));
    await symlink("docs/rules", at("project/AGENTS.md"));
    await symlink(at("private/AGENTS.md"), at("project/AGENTS.local.md"));
    await symlink(at("private"), at("project/pkg"));
    finishCall("pkg/a.txt");
    // Two turns are joined so that a secret which came late would be noticed too. The warnings
    // below must still appear once per file.
    const told = (await turn()) + (await turn());
    assert.match(told, /mine.*ours/s);
    assert.doesNotMatch(told, /secret/);
    assert.deepEqual(
      warnings.toSorted(),
      ["project/AGENTS.local.md", "project/pkg/AGENTS.md"].map(
        (path) => `agent-instructions: skipped "${at(path)}", which leads out of the project`,
      ),
    );
  });

  // On Linux this is `false`, which runs the test; elsewhere it's the reason shown for skipping
  // it.
  const skip = process.platform !== "linux" && "only Linux tells where an open file lies";
  test(`a link that is put in after the check isn't followed (${disk})`, { skip }, async (t) => {
    const files = { "private/AGENTS.md": "secret", "project/AGENTS.md": "ours", "project/pkg/AGENTS.md": "ours" };
    const { root, at } = await start(t, files, { hasService });
    // The first swap replaces the file itself, the second a directory on the way to it. Checking
    // only the last part of the path would miss the second.
    const swaps = [
      { file: "project/AGENTS.md", swapped: "project/AGENTS.md", leadsTo: "private/AGENTS.md" },
      { file: "project/pkg/AGENTS.md", swapped: "project/pkg", leadsTo: "private" },
    ];
    for (const { file, swapped, leadsTo } of swaps) {
      // The entry must be found before the swap: the test is about reading through an entry whose
      // path has since come to lead elsewhere.
      const entry = (await diskOf(root.get("fs")).find(at(file), t.signal)) ?? assert.fail();
      await rename(at(swapped), at(`${swapped}.old`));
      await symlink(at(leadsTo), at(swapped));
      await assert.rejects(readBounded(entry, 100, t.signal), file);
    }
  });
}

test("a file that grows past the limit while it is read is skipped", async (t) => {
  const text = async function* () {
    yield* ["äö", "ü"];
  };
  // The stated size of 0 gives no warning of the real length, so the limit has to be kept while
  // reading.
  const entry = { realPath: "/a", isFile: true, size: 0, version: "1", text };
  // The three characters take two bytes each. Six bytes just fit a limit of 6 and exceed 5, which
  // a count of characters would not notice.
  assert.deepEqual([await readBounded(entry, 6, t.signal), await readBounded(entry, 5, t.signal)], ["äöü", undefined]);
});

test("only a finished, successful call of a file tool brings the instructions on the way to its file", async (t) => {
  const files = { "project/a/AGENTS.md": "A", "project/a/b/AGENTS.md": "B", "beside/AGENTS.md": "other" };
  const { turn, finishCall } = await start(t, files);
  const script = {};
  finishCall("a/x", {}, true);
  finishCall("a/x", { name: "bash" });
  finishCall("a/x", { signal: AbortSignal.abort() });
  // This call succeeds, but its file lies outside the project, so no directories lead to it from
  // the root.
  finishCall("../beside/x");
  // The edit is successful but has a parent, so its touch is held back and the turn below must
  // stay silent.
  finishCall("a/b/x", { name: "edit", parent: script });
  assert.equal(await turn(), "");
  // The end of the outer call releases the held touch. Its path `a/b/x` brings in both `a` and
  // `a/b`, the wider one first.
  finishCall("", { name: "script", token: script });
  assert.match(await turn(), /from: a\/AGENTS.md\n\nThese instructions apply to work under `a`\. .*under `a\/b`/s);
});

test("a file that is added where the agent has worked before is found without another touch", async (t) => {
  const { turn, write, finishCall } = await start(t, { "project/a/x": "" });
  finishCall("a/x");
  // Nothing is found in `a` yet, but it's now among the recent directories, which later searches
  // include.
  assert.equal(await turn(), "");
  await write("project/a/AGENTS.md", "A");
  assert.deepEqual(headings(await turn()), ["Additional instructions from: a/AGENTS.md"]);
});

test("what the budget left out of one message comes with the next step, and a cut file isn't sent again", async (t) => {
  // The project file has 5 × 500 = 2500 bytes, so it exceeds the budget of 1000 even alone. The
  // home's section, being first, is left out, and then the last one is cut.
  const files = { "home/AGENTS.md": "mine", "project/AGENTS.md": "long ".repeat(500) };
  const { turn } = await start(t, files, { config: { maxBytes: 1000 } });
  assert.match(await turn(), /omitted \$KIV_HOME\/AGENTS.md; truncated AGENTS.md from 2500 to \d+ bytes/);
  // The omitted file wasn't recorded as delivered, so it comes now, as an addition to the
  // baseline.
  assert.match(await turn(), /These user-global instructions apply to all work\..*mine/s);
  assert.equal(await turn(), "");
});

test("instructions wait in the inbox while steps are rejected or empty, and are entered once", async (t) => {
  const { root, agent, adapter, turn, write } = await start(t, { "project/AGENTS.md": "first" });
  // Either decision keeps the step from making a request: one refuses it, the other enters
  // nothing.
  for (const decision of [{ kind: "reject" }, { kind: "enter", messages: [] }] as const) {
    const stop = root.on("agent/pre-step", async () => decision);
    await write("project/AGENTS.md", `rule-${decision.kind}`);
    await turn();
    // Exactly one match also shows that the message of the round before was taken out when the
    // rule changed.
    assert.deepEqual(textsOf(agent.inbox.nextStep).match(/rule-\w+/g), [`rule-${decision.kind}`]);
    await stop();
  }
  assert.equal(adapter.requests.length, 0);
  // With the handlers gone the step goes ahead, and the waiting rule must be entered without a
  // second copy.
  assert.deepEqual((await turn()).match(/rule-\w+/g), ["rule-enter"]);
  assert.equal(agent.inbox.hasPending, false);
});

test("what a summary took off the surface is delivered again, also that of subdirectories", async (t) => {
  const { root, agent, turn, finishCall } = await start(t, { "project/AGENTS.md": "R", "project/a/AGENTS.md": "A" });
  await turn();
  finishCall("a/x");
  await turn();
  const { session } = agent;
  const shadowed = session.surface.nodes.slice(1);
  const [startSeq = assert.fail(), endSeq = assert.fail()] = [shadowed[0], shadowed.at(-1)];
  // Puts a summary in place of all nodes but the first, which takes both instruction messages off
  // the surface although the log keeps them.
  session.append("user/message", say("Summary"), { surfaceOp: { startSeq, endSeq }, sourceEventSeqs: shadowed });

  const restore = (entering: readonly UserMessage[]) =>
    root.waterfall(
      agentCarrier(agent),
      "compaction/restore-context",
      { agent, entering, signal: t.signal },
      async () => [],
    );
  const restored = await restore([]);
  const expected = ["Instructions from: AGENTS.md", "Additional instructions from: a/AGENTS.md"];
  assert.deepEqual(headings(textsOf(restored)), expected);
  // Messages that are about to be entered count as known, so passing in the restored ones leaves
  // nothing to add.
  assert.deepEqual(await restore(restored), []);
  // `restore` only answered with messages and entered none, so the next turn has to deliver them
  // itself.
  assert.deepEqual(headings(await turn()), expected);
});

test("a baseline of other settings is replaced, whatever is malformed in it", async (t) => {
  const { agent, turn } = await start(t, { "project/AGENTS.md": "R" });
  // Two entries are malformed, and the third is well formed but names a file that doesn't exist
  // here. None of them may stop the replacement.
  const changes = [null, { action: "set", scope: 1 }, { action: "set", scope: "./RULES.md", path: "RULES.md" }];
  // The identity "{}" can't match, as one that is built here has at least the project root in it.
  const source = { kind: KIND, baseline: true, baselineIdentity: "{}", changes };
  agent.inject(createUserMessage({ content: [{ type: "text", text: "old" }], source }));
  assert.match(await turn(), /All earlier workspace instructions are replaced\..*Instructions from: AGENTS.md/s);
  // The new baseline carries the current identity, so it isn't replaced again.
  assert.equal(await turn(), "");
});
