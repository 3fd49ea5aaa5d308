/*
 * Compares a mailbox sync with bare fetching and parsing, and a poll without news in a large
 * mailbox with one in a small mailbox. Both measures fill a mailbox with `mailboxWith` and hand it
 * to `copyOf`, which sets up a sync over SQLite files in a temporary directory. The first makes a
 * new copy for each round of work, while the second syncs its two copies during preparation and
 * then repeats the sync on them. Copies hold open databases, so each has to be disposed of.
 */
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { simpleParser } from "mailparser";
import { MemoryMailboxStateStore, SqliteRawStore } from "@plenvaro/channels/delivery";
import { ImapMailSource, listSyncFolders, MailboxSync } from "@plenvaro/channels/email";
import { SqliteMessageStore, type TriageVerdict } from "@plenvaro/channels/messages";
import { sampleMail, startMailWorld, type MailWorld, type TestMailbox } from "@plenvaro/channels/testing";
import { systemClock } from "@plenvaro/core";
import type { Measure } from "../measure.ts";

const VERDICT: TriageVerdict = {
  route: "inbox",
  labels: ["orders"],
  needs_reply: true,
  priority: "normal",
  summary: "Asks about an order",
  confidence: 0.9,
  by: "model",
  reasons: [],
  at: systemClock.now(),
};

export const measures: Measure[] = [
  {
    name: "the first sync of 2,000 mails, against fetching and parsing them",
    limit: 4,
    async prepare() {
      const world = await startMailWorld();
      const box = await mailboxWith(world, 2000);
      return {
        rounds: 5,
        // The floor reads the source of each mail in the inbox and parses it, but stores nothing.
        floor: () =>
          box.asClient(async (client) => {
            await client.mailboxOpen("INBOX");
            for await (const { source = "" } of client.fetch("1:*", { source: true })) await simpleParser(source);
          }),
        async work() {
          // A new copy knows no mail, so all 2,000 count as new again in each round. `await using`
          // closes and deletes it at the end of the round, even if the check below throws, and
          // that time belongs to the work.
          await using copy = await copyOf(box);
          const { triaged } = await copy.sync();
          if (triaged !== 2000) throw new Error(`${triaged} mails were sorted`);
        },
        end: () => world.stop(),
      };
    },
  },
  {
    name: "a poll with nothing new in a mailbox of 10,000 mails, against one of 100",
    limit: 2,
    async prepare() {
      const world = await startMailWorld();
      const small = await copyOf(await mailboxWith(world, 100));
      const large = await copyOf(await mailboxWith(world, 10_000));
      // These syncs take in the existing mails before the race starts. Without them the first
      // round would measure an import instead of a poll.
      await small.sync();
      await large.sync();
      return {
        floor: small.sync,
        work: large.sync,
        end: () => Promise.all([small[Symbol.asyncDispose](), large[Symbol.asyncDispose](), world.stop()]),
      };
    },
  },
];

/** Every third mail answers the one before it. */
async function mailboxWith(world: MailWorld, count: number): Promise<TestMailbox> {
  const box = await world.createMailbox();
  // Mail 5 answers mail 4, since 5 % 3 is 2, while mails 3 and 4 answer nothing. Senders repeat
  // after 400 mails, so 2,000 mails have five from each.
  const mails = Array.from({ length: count }, (_, n) =>
    sampleMail({
      from: `customer${n % 400}@customer.example`,
      to: box.address,
      subject: `Order ${n}`,
      messageId: `<${n}@customer.example>`,
      inReplyTo: n % 3 === 2 ? `<${n - 1}@customer.example>` : undefined,
      text: "My order has not arrived yet. Could you look into it?\n".repeat(20),
    }),
  );
  await box.deliverMany(mails, new Date(Date.now() - 60_000));
  return box;
}

/** A sync into new files. */
async function copyOf(box: TestMailbox) {
  const directory = await mkdtemp(join(tmpdir(), "mail-sync-"));
  const store = new SqliteMessageStore({ dbPath: join(directory, "messages.sqlite") });
  const rawStore = new SqliteRawStore({ dbPath: join(directory, "raw.sqlite") });
  const source = new ImapMailSource({
    config: { ...box.imap, password_env: "PASSWORD" },
    env: { PASSWORD: box.password },
  });
  const account = {
    address: box.address,
    connected_at: systemClock.now(),
    folders: ["INBOX"],
    ...(await listSyncFolders(source)),
    sourceOf: (folder: string) => source.inFolder(folder),
  };
  const sync = new MailboxSync({
    workspace_id: "ws",
    accounts: () => [account],
    state: new MemoryMailboxStateStore(),
    store,
    rawStore,
    clock: systemClock,
    // A fixed verdict keeps the time of a model out of the measure.
    triage: () => VERDICT,
  });
  return {
    sync: () => sync.sync(),
    async [Symbol.asyncDispose]() {
      // The databases lie in the directory, so they are closed before it is removed.
      store.close();
      rawStore.close();
      await rm(directory, { recursive: true });
    },
  };
}
