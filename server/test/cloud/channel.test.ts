/*
 * Connects a channel to a real local WebSocket server and decides by a mocked setInterval when
 * pings are due. The channel's callbacks are turned into events on an emitter, so that the test
 * can wait for them.
 */
import assert from "node:assert/strict";
import { EventEmitter, once } from "node:events";
import type { AddressInfo } from "node:net";
import { test } from "node:test";
import { type WebSocket, WebSocketServer } from "ws";
import { Channel, PING_MS } from "../../src/cloud-channel/channel.ts";

test("a socket stays while the cloud speaks, and one that falls silent is replaced", async (t) => {
  const cloud = new WebSocketServer({ host: "127.0.0.1", port: 0 });
  await once(cloud, "listening");
  // Must come before the channel is made, so that its interval is a mocked one. Other timers and
  // the network stay real.
  t.mock.timers.enable({ apis: ["setInterval"] });
  const heard = new EventEmitter();
  const channel = new Channel({
    url: `ws://127.0.0.1:${(cloud.address() as AddressInfo).port}`,
    token: () => "token",
    localUrl: () => assert.fail("nobody visits"),
    admit: () => assert.fail("nobody visits"),
    onChange: (isOnline) => isOnline && heard.emit("online"),
    onSessionFrame: () => heard.emit("frame"),
    report: assert.ifError,
  });
  t.after(() => {
    channel.close();
    cloud.close();
  });

  // The handshake is slow, and no ping can leave before it is over.
  t.mock.timers.tick(PING_MS);
  const [[socket]] = (await Promise.all([once(cloud, "connection"), once(heard, "online")])) as [[WebSocket], unknown];
  // Two pings are answered and the third is not. Any frame counts as a sign of life, not just a
  // reply to the ping. The tick after the unanswered ping drops the socket, and a second "online"
  // shows the new connection.
  for (const isAnswered of [true, true, false]) {
    t.mock.timers.tick(PING_MS);
    assert.ok(channel.isOnline);
    assert.equal(String((await once(socket, "message"))[0]), '{"type":"ping"}');
    if (!isAnswered) break;
    socket.send('{"type":"helper"}');
    await once(heard, "frame");
  }

  t.mock.timers.tick(PING_MS);
  assert.ok(!channel.isOnline);
  await Promise.all([once(socket, "close"), once(heard, "online")]);
});
