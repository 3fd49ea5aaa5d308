/*
 * Kills server and runtime while a send is under way, then checks that one mail and one question
 * remain. The server is a child process, so it can be ended without a chance to tidy up. Two
 * promises fix the moment: `taken` tells that the mail has arrived, and `answered` holds the reply
 * back until both are dead.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { startGoogle } from "@plenvaro/connect-runtime/testing";
import type { ApprovalItem } from "@plenvaro/contracts";
import { MINUTE_MS } from "@plenvaro/contracts/durations";
import { addModelSource, dataOf, startChildServer } from "@plenvaro/server/testing";
import { approve, passBeats, REPLY } from "../mail/mail-kit.ts";
import { calling, openMatter, settled } from "../runs/run-kit.ts";
import { connectGmail, setGoogleClient, startConnector } from "./connections-kit.ts";

test("a reply that Gmail took while server and runtime were killed is asked about, and not sent again", async (t) => {
  const google = await startGoogle(t);
  const { runtime, env } = await startConnector(t, [google]);
  const server = await startChildServer(t, { env });
  const { owner } = server;
  const draft = calling("draft_reply", { to: ["ann@customer.example"], subject: "Your order", body: REPLY });
  await addModelSource(t, owner, { answers: [draft, { text: "草稿在卡上。" }] });
  await setGoogleClient(owner);
  await connectGmail(owner, google);
  const timeline = await settled(owner, (await openMatter(owner, "给 Ann 起草一封信")).id);
  const id = timeline.find(({ kind }) => kind === "card")?.approval_item_id ?? "";

  const [taken, answered] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
  google.nextSend = () => {
    taken.resolve();
    return answered.promise;
  };
  // Approving doesn't wait for the send. Moving the clock by 120,001 ms, just past two minutes,
  // sets it going; that call isn't awaited, because it would hang on the answer held back here.
  await approve(owner, id);
  // The kill ends this call too.
  server.moveClock(2 * MINUTE_MS + 1).catch(() => undefined);
  // Killing before this point could leave a mail that never went out, which is a different case.
  await taken.promise;
  await server.kill();
  await runtime.kill();
  // The server keeps the runtime's URL in its env, so the runtime has to return on the same port.
  await runtime.start({ PLENVARO_OC_PORT: new URL(runtime.url).port });
  answered.resolve();
  await server.restart();
  await passBeats(server, 6);

  const questions = await dataOf(owner.get<{ items: ApprovalItem[] }>("/v1/approvals?kind=outbox_unresolved"));
  assert.deepEqual([google.sends, questions.items.length], [1, 1]);
});
