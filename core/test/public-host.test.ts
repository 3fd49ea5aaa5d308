/*
 * Checks the rules that decide whether an address, a name or a connection leads to the public
 * internet. The tests climb from single addresses and names to a host with its lookups, and end
 * with real connections to a local server. Lookups are mostly passed in as functions, so the
 * answers are fixed and the outside world isn't asked. Answers from DNS over HTTPS are cached for
 * the whole module, so the test of that cache clears it at the start.
 */
import assert from "node:assert/strict";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { test } from "node:test";
import { Agent, fetch } from "undici";
import type { PublicHostOptions } from "../src/index.ts";
import {
  checkPublicHost,
  clearDohCache,
  createPublicConnector,
  dohLookup,
  FAKE_IP_BLOCKED_NOTE,
  isFakeIpAddress,
  isLocalOrInternalHostname,
  isPrivateAddress,
} from "../src/addresses.ts";

test("addresses are judged by what they are, in every spelling", () => {
  // An IPv4 address inside an IPv6 one counts as itself: in ::ffff:7f00:1 the last two groups are
  // 7f00 and 0001, which is 127.0.0.1. The last group of entries can't be read as proper
  // addresses, and these count as private too.
  const inner = [
    [
      "0.0.0.0",
      "10.1.2.3",
      "127.0.0.1",
      "100.64.0.1",
      "100.127.255.255",
      "169.254.169.254",
      "172.16.0.1",
      "172.31.9.9",
    ],
    ["192.168.1.1", "192.0.78.9", "198.18.0.5", "198.19.0.5", "224.0.0.1", "255.255.255.255"],
    ["::", "::1", "0:0:0:0:0:0:0:1", "0000::0001", "[::1]", "0:0::1", "::0.0.0.1"],
    ["::ffff:127.0.0.1", "::ffff:7f00:1", "::FFFF:7F00:0001", "0:0:0:0:0:ffff:7f00:1", "0::ffff:10.0.0.1", "::7f00:1"],
    ["64:ff9b::a00:1", "64:ff9b::10.0.0.1", "0064:ff9b:0::a00:1", "2002:c0a8:101::1", "2002:7f00:1::"],
    ["::ffff:0:127.0.0.1", "::ffff:0:7f00:1", "64:ff9b:1::10.0.0.1", "fc::1"],
    ["fc00::1", "fdff::1", "fe80::1%eth0", "[fe80::1]", "FE80::1", "fec0::1", "feff::1", "ff02::1", "2001:2::5"],
    [
      "1::2::3",
      "1:2:3:4:5:6:7:8:9",
      "1:2:3",
      "12345::",
      "::1.2.3.256",
      "host",
      "",
      "127.1",
      "0177.0.0.1",
      "2130706433",
    ],
  ].flat();
  const outer = [
    ["100.128.0.1", "172.15.0.1", "172.32.0.1", "8.8.8.8", "193.0.0.1", "198.20.0.1", "223.255.255.255"],
    ["::ffff:8.8.8.8", "::ffff:808:808", "64:ff9b::102:304", "2002:102:304::1", "2606:4700::1111"],
  ].flat();
  // Filtering leaves the wrongly judged addresses in the failure message, all at once.
  assert.deepEqual(
    inner.filter((ip) => !isPrivateAddress(ip)),
    [],
  );
  assert.deepEqual(outer.filter(isPrivateAddress), []);
  const invented = ["198.18.0.1", " 198.19.255.255 ", "::FFFF:198.18.0.1", "::ffff:c612:1", "2001:2::1"];
  const others = ["198.20.0.1", "2001:2:1::1", "2002:c612:1::", "x"];
  assert.deepEqual([...invented, ...others].filter(isFakeIpAddress), invented);
});

test("names that belong to a network are local", () => {
  const local = [
    "",
    "localhost",
    "x.localhost",
    "intranet",
    "printer.local",
    "App.Internal.",
    "router.lan",
    "home.arpa",
    "instance-data",
  ];
  // Addresses are not names, so even [::1] is dropped here and left to the check of addresses.
  assert.deepEqual([...local, "a.example", "lan.example", "8.8.8.8", "[::1]"].filter(isLocalOrInternalHostname), local);
});

test("a name full of dots is judged at once", () => {
  // The time limit catches a pattern that tries the run of dots again from every position, whose
  // cost would grow with the square of the length.
  const start = performance.now();
  assert.equal(isLocalOrInternalHostname(`a${".".repeat(200_000)}lan`), true);
  assert.ok(performance.now() - start < 2_000);
});

test("a host is public when every address of it is", async () => {
  const failing = (): Promise<never> => Promise.reject(new Error("no answer"));
  // An undefined list stands for a lookup that fails. When all addresses are fake ones, the real
  // lookup decides, and its answer must be public throughout. A mixture of fake and ordinary
  // addresses is private without that second chance, and so is a fake address given directly as
  // the host.
  const cases: [host: string, addresses: string[] | undefined, real: string[] | undefined, expected: unknown][] = [
    ["A.example.", ["8.8.8.8", "2606:4700::1111"], undefined, { ok: true, fakeIp: false }],
    ["a.example", ["8.8.8.8", "10.0.0.1"], undefined, "private"],
    ["a.example", ["::ffff:7f00:1"], undefined, "private"],
    ["a.example", [], undefined, "private"],
    ["a.example", undefined, undefined, "not_found"],
    ["printer.local", ["8.8.8.8"], undefined, "local_name"],
    ["a.example", ["198.18.0.5"], ["8.8.8.8"], { ok: true, fakeIp: true }],
    ["a.example", ["198.18.0.5", "2001:2::5"], ["8.8.8.8", "10.0.0.1"], "private"],
    ["a.example", ["198.18.0.5"], ["198.18.0.9"], "fake_ip_unverified"],
    ["a.example", ["2001:2::5"], undefined, "fake_ip_unverified"],
    ["a.example", ["198.18.0.5", "8.8.8.8"], ["8.8.8.8"], "private"],
    ["198.18.0.5", undefined, ["8.8.8.8"], "private"],
    ["[::ffff:7f00:1]", undefined, undefined, "private"],
    ["8.8.8.8", undefined, undefined, { ok: true, fakeIp: false }],
  ];
  for (const [host, addresses, real, expected] of cases) {
    const verdict = await checkPublicHost(host, {
      lookup: addresses ? async () => addresses : failing,
      realLookup: real ? async () => real : failing,
    });
    const outcome = verdict.ok ? { ok: true, fakeIp: verdict.fakeIp } : verdict.why;
    assert.deepEqual(outcome, expected, `${host} at ${addresses?.join()}`);
  }
});

test("what only the system's resolver takes for an address of this machine is refused", async () => {
  for (const host of ["127.1", "0x7f.0.0.1", "2130706433", "0"]) {
    assert.equal((await checkPublicHost(host)).ok, false, host);
  }
});

test("the outside world is asked until somebody knows, and remembered for a while", async () => {
  clearDohCache();
  const asked: string[] = [];
  // Type 5 is an alias and type 1 an IPv4 address, so just the second may end up in the result. An
  // answer without records for IPv6 is no failure.
  const answers = (url: string): unknown =>
    url.includes("type=AAAA")
      ? {}
      : {
          Answer: [
            { type: 5, data: "b.example." },
            { type: 1, data: "8.8.8.8" },
          ],
        };
  const resolver = (async (url: string) => {
    asked.push(url);
    // The first resolver is down.
    if (asked.length <= 2) throw new TypeError("fetch failed");
    return Response.json(answers(url));
  }) as typeof globalThis.fetch;
  let now = 0;
  const lookup = (): Promise<string[] | undefined> => dohLookup("A.example", resolver, () => now);
  assert.deepEqual(await lookup(), ["8.8.8.8"]);
  assert.deepEqual(await lookup(), ["8.8.8.8"]);
  // Two questions, A and AAAA, failed at the first resolver and two were answered by the next. The
  // second lookup added none, so it came from the cache.
  assert.equal(asked.length, 4);
  // A day later the remembered answer has expired, and two new questions are asked.
  now = 24 * 60 * 60_000;
  await lookup();
  assert.equal(asked.length, 6);
  // Without this, the answer remembered for the same name in capitals could hide that the resolver
  // below fails.
  clearDohCache();
  const silent = (async () => new Response("", { status: 500 })) as typeof globalThis.fetch;
  assert.equal(await dohLookup("a.example", silent), undefined);
});

test("a connection is judged by the address it leads to", async () => {
  // Counts the requests that reach the server, which shows whether a refusal came before anything
  // was sent.
  let visits = 0;
  const server = createServer((_request, response) => {
    visits += 1;
    response.end("inside");
  });
  await new Promise<void>((listening) => server.listen(0, "127.0.0.1", listening));
  const { port } = server.address() as AddressInfo;
  const read = async (host: string, options: PublicHostOptions): Promise<string> => {
    // A new agent for each read keeps a connection opened under other options from being used
    // again.
    const dispatcher = new Agent({ connect: createPublicConnector(options) });
    try {
      return await (await fetch(`http://${host}:${port}/`, { dispatcher })).text();
    } finally {
      await dispatcher.close();
    }
  };
  // The name was public when it was checked, and leads inside when it is connected to.
  const lookup = async (): Promise<string[]> => ["127.0.0.1"];
  for (const host of ["a.example", "127.0.0.1", "[::ffff:127.0.0.1]", "localhost"]) {
    // fetch reports its own error and carries the connector's as the cause, so the code is looked
    // for there.
    await assert.rejects(read(host, { lookup }), (error: Error) => {
      assert.equal((error.cause as { code?: string }).code, "blocked_host", host);
      return true;
    });
  }
  // The name leads to a fake address and the real lookup knows nothing, so the connection is
  // refused with the note that explains this case.
  const unconfirmed = { lookup: async () => ["198.18.0.5"], realLookup: async () => undefined };
  await assert.rejects(
    read("a.example", unconfirmed),
    ({ cause }: Error) => (cause as Error).message === FAKE_IP_BLOCKED_NOTE,
  );
  assert.equal(visits, 0);
  // With the check of addresses switched off the same server answers, so the refusals above were
  // not due to a server out of reach.
  assert.equal(await read("a.example", { lookup, isPrivate: () => false }), "inside");
  assert.equal(await read("127.0.0.1", { isPrivate: () => false }), "inside");
  await new Promise((closed) => server.close(closed));
});
