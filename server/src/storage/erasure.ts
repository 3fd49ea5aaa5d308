import type { EraseInput, EraseResult, EraseStep } from "@plenvaro/api/routes/upkeep/owner";
import type { Actor } from "@plenvaro/contracts";
import { storedSubjectOf } from "../assembly/brands/brand-blobs.ts";
import type { Brand } from "../assembly/brand.ts";
import type { Erasure } from "../assembly/feature.ts";
import type { InUse } from "./backends/backends.ts";
import { keyIdOf } from "./backends/database.ts";
import type { Storage } from "./feature.ts";

type Step = [store: string, run: () => Promise<number>];

/**
 * Has one brand forget a data subject. The keys go first: what they sealed is unreadable from then on, also where a
 * later step fails. A step that fails stops no other, and all can be repeated.
 */
export async function erase(brand: Brand, storage: Storage, by: Actor, input: EraseInput): Promise<EraseResult> {
  const subject = input.subject.trim().toLowerCase();
  const erasure: Erasure = { subject, meetings: input.meetings, by };
  const backends = await storage.open();
  const steps: EraseStep[] = [];
  const all: Step[] = [
    ["data", () => backends.write((inUse) => destroyKeys(inUse, brand.id, input))],
    ["blobs", () => backends.write((inUse) => deleteBlobs(inUse, brand.id, subject))],
    ...featureSteps(brand, erasure),
  ];
  for (const step of all) steps.push(await attempt(brand, step));

  const status = steps.every((step) => step.status === "done") ? "done" : "partial";
  // The log can't be changed afterwards, so it must not name who was erased.
  const { at } = brand.events.append({
    type: "privacy.erased",
    actor: { kind: "person", id: by.person_id },
    payload: { key_id: keyIdOf(storedSubjectOf(brand.id, subject)), status, steps: steps.map((step) => ({ ...step })) },
  });
  return { subject, status, at, steps };
}

async function destroyKeys({ records }: InUse, workspace_id: string, { subject, record }: EraseInput): Promise<number> {
  const store = await records();
  const ofSubject = await store.keyring.destroy(keyIdOf(storedSubjectOf(workspace_id, subject)));
  const ofRecord = record && (await store.erase(record.collection, record.id, workspace_id));
  return [ofSubject, ofRecord].filter(Boolean).length;
}

/** Their names and other metadata were never sealed, so losing the key isn't enough. */
async function deleteBlobs({ blobs }: InUse, workspace_id: string, subject: string): Promise<number> {
  const stored = storedSubjectOf(workspace_id, subject);
  let deleted = 0;
  for (const { key } of await blobs.list(`${workspace_id}/`)) {
    const { subject_ref } = (await blobs.head(key)) ?? {};
    if (subject_ref !== stored) continue;
    await blobs.delete(key);
    deleted += 1;
  }
  return deleted;
}

function featureSteps(brand: Brand, erasure: Erasure): Step[] {
  return brand.server.features
    .filter((feature) => feature.erase !== undefined)
    .map((feature) => [feature.name, async () => (await feature.erase?.(await brand.use(feature), erasure)) ?? 0]);
}

async function attempt(brand: Brand, [store, run]: Step): Promise<EraseStep> {
  try {
    return { store, status: "done", erased: await run() };
  } catch (error) {
    // The message may quote what was to be erased, so it is no part of the answer.
    brand.server.report(`erasing a subject from ${store} of ${brand.id}`, error);
    return { store, status: "failed" };
  }
}
