/*
 * Gives the inbox tests a running server with one connected mailbox and short helpers to send,
 * receive and look things up. The mail world comes from the caller and can be shared between
 * tests, while server and mailbox are new for each call. Time stands still unless a test calls
 * pass, which moves the clock and then polls.
 */
import assert from "node:assert/strict";
import type { TestContext } from "node:test";
import type { MessageRecord } from "@plenvaro/channels/messages";
import { sampleMail, type MailWorld, type SampleMail } from "@plenvaro/channels/testing";
import type { ModelServerOptions } from "@quorvane-ai/kiv-llm-client/testing";
import type { ThreadRow } from "../../../src/mail/inbox/reading/threads.ts";
import {
  addModelSource,
  connectMailbox,
  dataOf,
  pollMail,
  startTestServer,
  type Answer,
} from "../../../src/testing/index.ts";
import { brandOf } from "../../runs/run-kit.ts";
import { mailOf } from "../mail-kit.ts";

export const TO_ANN = {
  to: [{ email: "ann@customer.example", name: "Ann" }],
  subject: "Samples",
  text: "Did they arrive?",
};

/** A server with a mailbox, and with a model only when it is given a script. */
export async function startInbox(t: TestContext, world: MailWorld, { script }: { script?: ModelServerOptions } = {}) {
  const server = await startTestServer(t);
  const { owner } = server;
  const model = script && (await addModelSource(t, owner, script));
  const mailbox = await connectMailbox(owner, world);
  // Searches by subject and takes the first hit, so a test should give its mails distinct
  // subjects.
  const stored = async (subject: string): Promise<MessageRecord> =>
    (await mailOf(server)).messages.list({ q: subject })[0] ?? assert.fail(`No mail "${subject}"`);
  return {
    server,
    owner,
    model,
    mailbox,
    stored,
    // The world also records mail from other mailboxes, so only what this one sent is counted. It
    // is read anew at each call.
    sent: () => world.smtp.received.filter(({ user }) => user === mailbox.address),
    events: (type: string) => brandOf(server).events.read({ types: [type] }),
    threads: async (query = "") => (await dataOf(owner.get<{ threads: ThreadRow[] }>(`/v1/messages${query}`))).threads,
    receive: async (mail: SampleMail & { subject: string }): Promise<MessageRecord> => {
      // The given fields come last and override the defaults. The mail is delivered, polled and
      // only then looked up, since it isn't stored before the poll.
      await mailbox.deliver(sampleMail({ to: mailbox.address, date: server.now(), ...mail }));
      await pollMail(owner);
      return stored(mail.subject);
    },
    send: async (input: object = TO_ANN) =>
      (await dataOf(owner.post<{ queued: { id: string } }>("/v1/messages/send", input))).queued.id,
    /** Lets time pass, and then a whole beat. */
    pass: async (ms: number): Promise<void> => {
      await server.advance(ms);
      await pollMail(owner);
    },
  };
}

/**
 * Puts status and error into one string, so that one pattern can check both, such as /^409/. An
 * answer that succeeded starts with its own status and fails such a pattern.
 */
export async function refusalOf(answer: Promise<Answer<unknown>>): Promise<string> {
  const { status, error } = await answer;
  return `${status} ${JSON.stringify(error)}`;
}
