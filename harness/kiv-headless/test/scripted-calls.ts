import assert from "node:assert/strict";
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { TestContext } from "node:test";
import { type ScriptEntry, startModelServer } from "@quorvane-ai/kiv-llm-quorvane/test-server";
import type { JsonObject } from "@quorvane-ai/kiv-util-values";
import { Machine, sessionIdIn } from "./kiv-program.ts";

export const call = (name: string, args: JsonObject = {}) => ({ name, arguments: args });

/** A machine whose model gives the answers that a run brings, and then says that it is done. */
export async function scriptedMachine(t: TestContext) {
  const script: ScriptEntry[] = [];
  const server = await startModelServer({
    otherwise(request) {
      const entry = script.shift() ?? { text: "Done." };
      return typeof entry === "function" ? entry(request) : entry;
    },
  });
  t.after(() => server[Symbol.asyncDispose]());
  const machine = await Machine.create(t, server.environment);
  const write = (name: string, content: string) => writeFile(join(machine.project, name), content);

  const start = async (answers: ScriptEntry[], patch: object[] = []) => {
    script.push(...answers);
    await write("changes.yml", JSON.stringify(patch));
    return machine.start("--patch", "changes.yml", "headless", "Go.");
  };
  /** Runs to a good end. `results` are the texts of the tools' results, a failure's with its code in front. */
  const run = async (answers: ScriptEntry[], patch?: object[]) => {
    const { status, stdout, stderr } = await (await start(answers, patch)).ending;
    assert.deepEqual([status, stdout], [0, "Done.\n"], stderr);
    const events = await machine.eventsOf(sessionIdIn(stderr));
    const results = events.flatMap(({ type, data }) => {
      if (type !== "tool/result") return [];
      if (data.error) return `${data.error.code} ${data.error.message}`;
      return data.message.content.flatMap((block) => (block.type === "text" ? block.text : [])).join("\n");
    });
    return { events, results };
  };
  return { machine, requests: server.requests, write, start, run };
}
