/*
 * Checks that a brand's mail outlives changes to its storage: a new secret key, a copy made by
 * export and import, and a cloud package that is later taken back. Two of the tests restart the
 * server after the change, and the third stops it first because the package is written into its
 * data directory. What was lost or done twice then shows in the counts of stored messages, runs
 * and sent mails. The tests start from a draft reply that is waiting for approval, so there is
 * always a thread whose work must not begin again.
 */
import assert from "node:assert/strict";
import { join } from "node:path";
import { test } from "node:test";
import type { BrandExportResult, BrandImportResult, BrandMoveJob } from "@plenvaro/api";
import { sampleMail } from "@plenvaro/channels/testing";
import { exportSourceOf, exportWorkspace, importWorkspace } from "../../src/backup/index.ts";
import { mail } from "../../src/mail/feature.ts";
import { dataOf, pollMail, scratchDirectory, until, type Client } from "../../src/testing/index.ts";
import { contentsOf, directoryAt } from "../backup/backup-kit.ts";
import { brandOf } from "../runs/run-kit.ts";
import {
  approveAndSend,
  DRAFTING,
  mailOf,
  NEEDS_DOVECOT,
  passBeats,
  runCount,
  sharedMailWorld,
  startWithDraft,
  takeInMail,
} from "./mail-kit.ts";

const world = sharedMailWorld();

/**
 * Starts the job, then polls it by id. The callback gives false while the job is running, which
 * keeps the wait going, and the job itself once it has ended. An export and an import share this
 * path, so the result is typed as both and each caller takes the fields of its own action.
 */
async function moveBrand(person: Client, action: string, body: object): Promise<BrandExportResult & BrandImportResult> {
  const { id } = await dataOf(person.post<BrandMoveJob>(`/v1/brand-move/${action}`, body));
  const { error, result } = await until(async () => {
    const job = await dataOf(person.get<BrandMoveJob>(`/v1/brand-move/jobs/${id}`));
    return job.state !== "running" && job;
  });
  assert.equal(error, undefined);
  return result as BrandExportResult & BrandImportResult;
}

test("after a new key, stored and queued mail is read, and the reply is sent", NEEDS_DOVECOT, async (t) => {
  const answers = [...DRAFTING, { text: "不用回。" }];
  const { server, owner, mailbox, card, sent } = await startWithDraft(t, world(), { answers });
  await mailbox.deliver(sampleMail({ from: "bob@customer.example", subject: "Queued" }));
  // Bob's mail is taken in before the key changes, so what was stored for it must be readable
  // under the new key after the restart.
  await (await mailOf(server)).sync();
  await dataOf(owner.post("/v1/secrets/rotate", { new_key: "b2".repeat(32) }));
  await server.restart();

  await takeInMail(server);
  const { messages, raw } = await mailOf(server);
  // Listing a record isn't enough: a message counts only if its raw source can be read back too.
  // The two are Ann's first mail and Bob's.
  assert.equal(messages.list().filter(({ raw_ref = "" }) => raw.get(raw_ref)).length, 2);
  assert.equal(runCount(server), 2);
  await approveAndSend(server, card.id);
  assert.equal(sent().length, 1);
  assert.deepEqual(server.reports, []);
});

test("a copy of a brand has its mail, and doesn't retry what the original sends", NEEDS_DOVECOT, async (t) => {
  const { server, owner, card, sent } = await startWithDraft(t, world());
  // A 451 is a temporary refusal, so the brand is exported while a send is still open for a retry.
  world().smtp.failNext({ step: "rcpt_to", action: "refuse", code: 451 });
  await approveAndSend(server, card.id);
  const { files } = await moveBrand(owner, "export", { password: "correct" });
  const { workspace_id } = await moveBrand(owner, "import", { files, password: "correct", existing: "copy" });
  await server.restart();

  const copy = await server.inside.brands.forWorkspace(workspace_id).use(mail);
  // The original gets its beats first and sends the mail. The copy's own beat must then add
  // nothing, so the total stays at one, and the copy's row says why it stopped.
  await passBeats(server, 2);
  await copy.beat();
  assert.equal(sent().length, 1);
  const [draft] = copy.brand.cards.list({ kind: "outbound_draft" });
  assert.equal(copy.outbox.latest(draft?.id ?? "")?.last_error, "imported");
  assert.equal(copy.brand.events.read({ types: ["run.started"] }).length, 1);
  assert.equal(copy.messages.list().filter(({ from }) => from.email === "ann@customer.example").length, 1);
  assert.deepEqual(server.reports, []);
});

test("a cloud copy holds no mailbox, and taking it back leaves the mail at home", NEEDS_DOVECOT, async (t) => {
  const { server, owner, mailbox } = await startWithDraft(t, world());
  await mailbox.deliver(sampleMail({ text: "Words that stay at home." }), { folder: "Sent" });
  await pollMail(owner);
  const scratch = scratchDirectory(t);
  const { workspace_id } = owner;
  const { out } = await exportWorkspace({
    ...exportSourceOf(server.inside),
    workspace_id,
    purpose: "cloud",
    out: join(scratch, "up.zip"),
  });
  await importWorkspace({ ...directoryAt(join(scratch, "hosted")), pkg: out });
  const hosted = await contentsOf(join(scratch, "hosted"));
  // The names are checked for mail stores, and the search below goes through the bytes of every
  // file, so the text would also be found under a name that this pattern doesn't cover.
  assert.deepEqual(
    [...hosted.keys()].filter((name) => /mail|messages|channels|blob/.test(name)),
    [],
  );
  assert.ok(!Buffer.concat([...hosted.values()]).includes("Words that stay at home."));

  await server.stop();
  await importWorkspace({ ...directoryAt(server.dataDir), pkg: out });
  await server.restart();
  await pollMail(owner);
  // Ann's mail and the one in Sent are both still there, and the single run shows that neither was
  // taken for new mail.
  assert.equal((await mailOf(server)).messages.list().length, 2);
  assert.equal(brandOf(server).secrets.get(mailbox.connection_id)?.password, mailbox.password);
  assert.equal(runCount(server), 1);
});
