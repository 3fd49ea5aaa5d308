/*
 * Covers a mailbox from its connection to its removal: who may save one and with which logins, how
 * its provider is found, and which mail goes when it is purged, a person is erased or old sources
 * are pruned. Requests go through the HTTP routes where the answer's status matters, while the
 * stores are read directly to see what is really left. Two smaller tests cover polls that overlap
 * and the search for company facts that a mail asks about.
 */
import assert from "node:assert/strict";
import { Resolver } from "node:dns/promises";
import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import type { MailboxView } from "@plenvaro/api/routes/mail/mailboxes";
import { sampleMail } from "@plenvaro/channels/testing";
import { DAY_MS } from "@plenvaro/contracts/durations";
import { jobs } from "../../src/jobs/feature.ts";
import { askedButEmpty } from "../../src/mail/asked-facts.ts";
import { mail } from "../../src/mail/feature.ts";
import { connectMailbox, dataOf, pollMail, startTestServer } from "../../src/testing/index.ts";
import { brandOf } from "../runs/run-kit.ts";
import { mailOf, NEEDS_DOVECOT, sharedMailWorld } from "./mail-kit.ts";

const world = sharedMailWorld();

test(
  "a mailbox is saved only for an owner whose logins both work, and no file shows its password",
  NEEDS_DOVECOT,
  async (t) => {
    const server = await startTestServer(t);
    const { owner } = server;
    const { address, password, imap, smtp } = await world().createMailbox();
    const login = { address, password, imap, smtp };
    // Each attempt has one thing wrong: the IMAP password, the SMTP password, or the person, who
    // isn't an owner and is refused with 403 even with a login that works. The empty list below
    // shows that none of them left a mailbox behind.
    const refused = [
      await owner.post("/v1/mailboxes", { ...login, password: "wrong" }),
      await owner.post("/v1/mailboxes", { ...login, smtp_password: "wrong" }),
      await (await server.addPerson()).post("/v1/mailboxes", login),
    ];
    assert.deepEqual(
      refused.map(({ status }) => status),
      [400, 400, 403],
    );
    assert.deepEqual(await dataOf(owner.get("/v1/mailboxes")), []);

    const { connection_id } = await dataOf(owner.post<MailboxView>("/v1/mailboxes", login));
    // The name of 130 characters is cut to 120, and the address is put into lower case. Both are
    // read after a restart, so they come from what was stored.
    const change = { sender_name: "x".repeat(130), send_as: "Hello@Brand.example" };
    await dataOf(owner.patch(`/v1/mailboxes/${connection_id}`, change));
    await server.restart();
    assert.partialDeepStrictEqual(await dataOf(owner.get("/v1/mailboxes")), [
      { address, sender_name: "x".repeat(120), send_as: "hello@brand.example", known_send_as: ["hello@brand.example"] },
    ]);
    // The listing is recursive and includes directories, which can't be read as files, so they are
    // filtered out before the search. Files are compared as bytes because some may not be text.
    const files = readdirSync(server.dataDir, { recursive: true, withFileTypes: true }).filter((entry) =>
      entry.isFile(),
    );
    assert.deepEqual(
      files.filter(({ parentPath, name }) => readFileSync(join(parentPath, name)).includes(password)),
      [],
    );
  },
);

test("an owner learns an address's provider, from public DNS where the system's fails, and without any", async (t) => {
  const server = await startTestServer(t);
  // The mock sits on the prototype, so it reaches a resolver made anywhere in the server. It is a
  // plain function because it needs `this`: it answers only a resolver that was given this public
  // server, and the system's own fails.
  t.mock.method(Resolver.prototype, "resolveMx", async function (this: Resolver, domain: string) {
    if (domain !== "shop.example" || !this.getServers().includes("223.5.5.5")) throw new Error("ESERVFAIL");
    return [{ exchange: "mxbiz1.qq.com.", priority: 5 }];
  });
  const detect = (address: string, person = server.owner) => person.post("/v1/mailboxes/detect", { address });

  assert.partialDeepStrictEqual(await dataOf(detect("Care@Shop.example")), {
    domain: "shop.example",
    mx_hosts: ["mxbiz1.qq.com"],
    preset: { id: "tencent_exmail", imap_host: "imap.exmail.qq.com", imap_port: 993 },
  });
  // The lookup fails for this domain too, so the preset must come from the address alone. For
  // own.example nothing is known, and the answer is an empty list without a preset, not an error.
  assert.partialDeepStrictEqual(await dataOf(detect("a@gmail.com")), { preset: { id: "gmail" } });
  assert.deepEqual(await dataOf(detect("a@own.example")), { domain: "own.example", mx_hosts: [] });
  assert.equal((await detect("a@gmail.com", await server.addPerson())).status, 403);
});

test("purging, erasing and pruning each remove their own mail and no other", NEEDS_DOVECOT, async (t) => {
  const server = await startTestServer(t);
  const { owner, inside } = server;
  const [gone, kept] = [await connectMailbox(owner, world()), await connectMailbox(owner, world())];
  await gone.deliver(sampleMail({ subject: "purged" }));
  // The capital letter differs from the address that is erased below, so the match must ignore
  // case. The next mail goes to Bob instead of coming from him and has to go as well.
  await kept.deliver(sampleMail({ subject: "erased", from: "Bob@customer.example" }));
  await kept.deliver(sampleMail({ subject: "erased too", from: kept.address, to: "bob@customer.example" }), {
    folder: "Sent",
  });
  await kept.deliver(sampleMail({ subject: "kept" }));
  await pollMail(owner);
  const module = await mailOf(server);
  // The records are taken before anything is removed. Their references can then still be looked up
  // after the records are gone, which shows whether a raw source was left behind.
  const records = module.messages.list();
  const withSource = () => records.filter(({ raw_ref = "" }) => module.raw.get(raw_ref)).map(({ subject }) => subject);

  const removed = await dataOf(owner.delete(`/v1/mailboxes/${gone.connection_id}?purge=true`));
  assert.deepEqual(removed, { removed: true, purged: { messages: 1, raw: 1 } });
  assert.equal(brandOf(server).secrets.get(gone.connection_id), undefined);
  await mail.erase?.(module, { subject: "bob@customer.example", by: owner });
  // Another round of reading follows the erasure, and it must not bring the erased mail back.
  await pollMail(owner);
  assert.deepEqual(
    module.messages.list().map(({ subject }) => subject),
    ["kept"],
  );
  assert.deepEqual(withSource(), ["kept"]);

  const pruneAfter = (days: number) => {
    const at = new Date(Date.parse(server.now()) + days * DAY_MS).toISOString();
    return inside.shared(jobs).rawStores.channels?.(brandOf(server), at, 90 * DAY_MS);
  };
  // With sources kept for 90 days, pruning on day 89 removes nothing and on day 91 removes the one
  // that is left. The order matters, as the later date would leave nothing for the earlier one to
  // spare.
  assert.deepEqual([await pruneAfter(89), await pruneAfter(91)], [0, 1]);
});

test("polls that are asked for at once share one round", async (t) => {
  const module = await mailOf(await startTestServer(t));
  const polls = t.mock.method(module.channels, "poll");
  // Twenty beats at once make one poll. The beat after them has to start a second one, so a
  // finished round isn't reused.
  await Promise.all(Array.from({ length: 20 }, () => module.beat()));
  await module.beat();
  assert.equal(polls.mock.callCount(), 2);
});

test("a mail asks only for the company facts that are missing", () => {
  // Row one finds facts in the subject and the text, in capitals and in Chinese, and lists them in
  // a fixed order and not as asked. In row two the website is filled in, but a phone of one space
  // counts as missing. In row three "headphones" and "hotel" only contain the words inside others.
  // In row four "phone" stands behind 4,000 characters and isn't found, while the subject is.
  for (const [subject, text, facts, asked] of [
    ["Your PHONE?", "请问公司全称和仓库在哪", {}, ["legal_name", "postal_address", "support_phone"]],
    [
      "Hi",
      "What is your website and phone?",
      { website: "https://brand.example", support_phone: " " },
      ["support_phone"],
    ],
    ["Hi", "My headphones came from the hotel.", {}, []],
    ["官网", `${"x ".repeat(2000)}phone`, {}, ["website"]],
  ] as const) {
    assert.deepEqual(askedButEmpty({ subject, text }, facts), asked);
  }
});
