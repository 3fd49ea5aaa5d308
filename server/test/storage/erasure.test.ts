/*
 * Sends one erasure through the stores of a brand and checks what each step reports, what is gone,
 * and that a second brand with the same data keeps its own. Two made-up features join the real
 * stores: one that fails, and one that records what it was asked.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { EraseResult } from "@plenvaro/api/routes/upkeep/owner";
import { ERASED } from "@plenvaro/data";
import { defineFeature, type Erasure } from "../../src/assembly/feature.ts";
import { dataOf, startTestServer } from "../../src/testing/index.ts";
import { addContact, blobsOf, contactsOf, crm, textOfBlob } from "./storage-kit.ts";

test("an erasure goes through every store of one brand, and says which failed", async (t) => {
  const asked: Erasure[] = [];
  // The message names the person, so that the last check can show that it does not get into the
  // event.
  const broken = defineFeature({ name: "test-broken", erase: () => Promise.reject(new Error("about anna")) });
  // push returns the new length, and that becomes the reported count: 2 in the owner's result,
  // because the other brand's erasure came first.
  const mailbox = defineFeature({ name: "test-mailbox", erase: (_module, erasure) => asked.push(erasure) });
  const server = await startTestServer(t, { features: [crm, broken, mailbox] });
  const { owner } = server;
  const other = await server.addBrand();
  await addContact(server, "c1");
  // Same key and same person in both brands, so an erasure that overlooked the brand would show.
  for (const who of [owner, other]) {
    await blobsOf(server, who).put("mail/1", Buffer.from("Dear Anna"), { subject_ref: "Anna@example.com" });
  }
  await blobsOf(server).put("mail/2", Buffer.from("Dear Ben"), { subject_ref: "ben@example.com" });
  const record = { collection: "contacts", id: "c1" };

  assert.equal((await (await server.addPerson()).post("/v1/privacy/erase", { subject: "x" })).status, 403);
  // The record belongs to the first brand, and naming it from another must leave it untouched.
  await dataOf(other.post("/v1/privacy/erase", { subject: "somebody", record }));
  assert.equal((await contactsOf(server))[0]?.email, "c1@example.com");

  // Space and capitals differ from the stored subject on purpose; stores are asked with the
  // trimmed, lower-case form.
  const input = { subject: " ANNA@example.com", record, meetings: ["m1"] };
  const { status, steps } = await dataOf(owner.post<EraseResult>("/v1/privacy/erase", input));
  assert.equal(status, "partial");
  assert.deepEqual(
    steps.filter(({ store }) => /^(?:data|blobs|test-)/.test(store)),
    [
      { store: "data", status: "done", erased: 2 },
      { store: "blobs", status: "done", erased: 1 },
      { store: "test-broken", status: "failed" },
      { store: "test-mailbox", status: "done", erased: 2 },
    ],
  );
  assert.deepEqual([asked[1]?.subject, asked[1]?.meetings], ["anna@example.com", ["m1"]]);
  // The contact stays as a row with its address overwritten, whereas the blob is removed
  // altogether.
  assert.equal((await contactsOf(server))[0]?.email, ERASED);
  assert.equal(await blobsOf(server).head("mail/1"), undefined);
  assert.equal(await textOfBlob(server, "mail/2"), "Dear Ben");
  assert.equal(await textOfBlob(server, "mail/1", other), "Dear Anna");
  assert.doesNotMatch(JSON.stringify(await server.waitForEvent("privacy.erased")), /anna/i);
});
