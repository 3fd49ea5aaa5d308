/*
 * Tests how the server hears of new events in the cloud: the bridge with its push line, the
 * address rules, and the redialling of a lost socket. A local WebSocket server plays the push
 * side, and a plain object that the test changes as it goes plays the cloud's answers. A pushed
 * frame carries no event itself. It only makes the bridge fetch the list, from which it rings what
 * it hasn't rung yet.
 */
import assert from "node:assert/strict";
import { once } from "node:events";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { test } from "node:test";
import { openJsonFile } from "@plenvaro/core";
import { WebSocketServer } from "ws";
import { doorbellConnectUrl } from "../../../src/mail/inbox/doorbell/addresses.ts";
import {
  createCloudDoorbellBridge,
  createDoorbellMailboxStandIn,
  DOORBELL_FILE_FORM,
} from "../../../src/mail/inbox/doorbell/index.ts";
import { DoorbellSocket } from "../../../src/mail/inbox/doorbell/socket.ts";
import { scratchDirectory, START_TIME, until } from "../../../src/testing/index.ts";

test("the cloud's push rings each event once, and the code is handed out once", async (t) => {
  const push = new WebSocketServer({ port: 0, host: "127.0.0.1" });
  await once(push, "listening");
  // The cloud's whole state. cloudLinked and cloudCall read it afresh at each call, so changing a
  // field changes what the bridge sees next.
  const cloud = {
    linked: false,
    events: [{ seq: 1, at: START_TIME }],
    code: { code: "123456", at: START_TIME } as object | undefined,
  };
  const rung: number[] = [];
  const logged: unknown[] = [];
  const report = (_: string, error: unknown) => assert.fail(String(error));
  const bridge = createCloudDoorbellBridge({
    workspace_id: "ws 1",
    clock: { now: () => START_TIME },
    file: openJsonFile(join(scratchDirectory(t), "doorbell.json"), DOORBELL_FILE_FORM, { report }),
    cloudLinked: () => cloud.linked,
    async cloudCall(path, { method }) {
      if (method === "POST") return { ok: true, data: { address: `bell-${"ab".repeat(12)}@doorbell.example` } };
      if (path.startsWith("/v1/doorbell/events")) return { ok: true, data: { events: cloud.events } };
      const data = cloud.code;
      // The code was taken into data before it is cleared, so this answer still carries it and the
      // next one doesn't.
      if (path.endsWith("?consume=1")) cloud.code = undefined;
      return { ok: true, data };
    },
    // Port 0 lets the system choose a free port, which is known only once the server listens.
    baseUrl: () => `http://127.0.0.1:${(push.address() as AddressInfo).port}`,
    connect: (url) => new WebSocket(url),
    ring: ({ seq }) => void rung.push(seq),
    emit: (_, payload) => void logged.push(payload),
    report,
  });
  t.after(() => {
    bridge.stop();
    push.close();
  });
  // Has to come before linked is set: without a linked cloud there is no mailbox to be had.
  await assert.rejects(bridge.ensureMailbox(), { code: "forbidden" });

  cloud.linked = true;
  assert.partialDeepStrictEqual(await bridge.setMode("cloud_dedicated"), { confirmation: true });
  await until(() => bridge.status().connected);
  cloud.events.push({ seq: 2, at: START_TIME });
  // The broken frame comes first to show that the line survives it. Two equal event frames follow,
  // though only event 2 is new.
  for (const client of push.clients)
    for (const frame of ["not JSON", '{"type":"event"}', '{"type":"event"}']) client.send(frame);
  await until(() => rung.length > 1);
  // The list still holds events 1 and 2 at every fetch, yet each has rung once, and a further tick
  // pulls 0. As rung is the live array, a ring during that tick would show here too.
  assert.deepEqual([rung, await bridge.tick()], [[1, 2], { pulled: 0 }]);
  assert.equal((await bridge.pollConfirmationCode(true))?.code, "123456");
  assert.equal(await bridge.pollConfirmationCode(true), undefined);

  await bridge.rotateMailbox();
  // Only the first 12 characters of the address go into the log, not the address itself.
  assert.deepEqual(logged, [{ address_prefix: "bell-abababa" }]);
  await bridge.setMode("local_work_mail");
  // Leaving the cloud mode must also close the push line.
  await until(() => push.clients.size === 0);
});

test("a notification mailbox is reached only by its own address", () => {
  // The scheme turns from https into wss, the path and fragment are dropped, and the space in the
  // workspace is encoded.
  assert.equal(
    doorbellConnectUrl("https://cloud.example/a#b", "ws 1"),
    "wss://cloud.example/v1/doorbell/connect?workspace=ws%201",
  );
  assert.equal(doorbellConnectUrl("ftp://cloud.example", "ws"), undefined);
  const boxes = createDoorbellMailboxStandIn<string>("bell.example");
  const address = boxes.ensure("brand");
  const got: string[] = [];
  // Letter case doesn't matter in an address, but the domain does: the mail to the other domain
  // below isn't delivered.
  const unsubscribe = boxes.subscribe(address.toUpperCase(), (mail) => got.push(mail));
  boxes.deliver(address.replace("bell.example", "evil.example"), "forged");
  boxes.deliver("brand", "real");
  unsubscribe();
  boxes.deliver(address, "late");
  assert.deepEqual(got, ["real"]);
});

test("a lost line is dialled again", async (t) => {
  const push = new WebSocketServer({ port: 0, host: "127.0.0.1" });
  await once(push, "listening");
  let dials = 0;
  const socket = new DoorbellSocket({
    dial: () => (++dials, new WebSocket(`ws://127.0.0.1:${(push.address() as AddressInfo).port}`)),
    onFrame: () => undefined,
  });
  t.after(() => {
    socket.close();
    push.close();
  });
  socket.open();
  await until(() => socket.isConnected);
  // Cuts the connection without a closing handshake, as a network failure would.
  for (const client of push.clients) client.terminate();
  // Both conditions are needed, since isConnected may still be true from the first line just after
  // the cut.
  await until(() => dials === 2 && socket.isConnected);
});
