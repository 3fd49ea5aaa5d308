/*
 * Sets up a server whose home folder is a temporary directory, with a scripted model, for tests of
 * local files. The returned helpers look at a run from the model's side, by call number, and
 * answer its approval card from the owner's side. They share one server and one model, so call
 * numbers go on counting across matters.
 */
import assert from "node:assert/strict";
import { mkdirSync, mkdtempSync, realpathSync, rmSync } from "node:fs";
import { join } from "node:path";
import { isOpenApproval } from "@plenvaro/contracts";
import type { ScriptEntry } from "@quorvane-ai/kiv-llm-client/testing";
import { addModelSource, dataOf, startTestServer, until, type Scope } from "../../src/testing/index.ts";
import { brandOf, promptOf, settled } from "../runs/run-kit.ts";

/** A server on a computer of its own. That doesn't lie in /tmp, which a sandbox hides whatever it holds. */
export async function startOwnComputer(scope: Scope, script: (home: string) => ScriptEntry[], variables = {}) {
  // Resolved first because /var/tmp can itself lie behind a link, as on macOS, and paths would
  // then differ from their resolved form.
  const home = realpathSync(mkdtempSync("/var/tmp/plenvaro-home-"));
  for (const name of ["Downloads", "Papers"]) mkdirSync(join(home, name));
  // The data directory lies inside Downloads on purpose, so that tests can reach for it through a
  // readable folder. The variables come last and can override the rest.
  const env = { PATH: process.env.PATH, HOME: home, PLENVARO_DATA_DIR: join(home, "Downloads", "data"), ...variables };
  const server = await startTestServer(scope, { env });
  scope.after(() => rmSync(home, { recursive: true, force: true }));
  const { owner } = server;
  const model = await addModelSource(scope, owner, { answers: script(home) });
  const openCards = () => brandOf(server).cards.list({}).filter(isOpenApproval);

  return {
    server,
    owner,
    home,
    model,
    openCards,
    /** What the tool gave, which the model's call of this number was told. */
    async resultBefore(call: number): Promise<string> {
      // A request repeats the conversation so far, so the last tool message is the newest result.
      const messages = (await model.received(call)).body.messages as { role: string; content: string }[];
      return messages.findLast(({ role }) => role === "tool")?.content ?? "";
    },
    promptOf: async (call: number) => promptOf(await model.received(call)),
    async decide(action: string, more = {}): Promise<void> {
      await until(() => openCards().length > 0);
      // The default is evaluated only if the list is empty, so it fails the test just in that
      // case.
      const [{ id, deliveries } = assert.fail("no card")] = openCards();
      const decision_token = deliveries.at(-1)?.decision_token;
      await dataOf(owner.post(`/v1/approvals/${id}/decide`, { action, decision_token, ...more }));
      await server.advance(0);
    },
    settled: (matter_id: string) => settled(owner, matter_id),
  };
}
