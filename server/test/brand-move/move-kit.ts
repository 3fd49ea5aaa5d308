/*
 * Drives the brand-move jobs for the tests: starts one by its action name, polls until it is no
 * longer running, and signs in to a brand that has arrived.
 */
import assert from "node:assert/strict";
import type { BrandExportResult, BrandImportResult, BrandMoveJob } from "@plenvaro/api";
import { dataOf, until, type Client, type InProcessServer } from "@plenvaro/server/testing";

export async function ended(person: Client, action: string, body: object): Promise<BrandMoveJob> {
  const { id } = await dataOf(person.post<BrandMoveJob>(`/v1/brand-move/${action}`, body));
  // The callback yields false while the job runs, which keeps until polling, and the job itself
  // afterwards, failed or finished.
  return until(async () => {
    const job = await dataOf(person.get<BrandMoveJob>(`/v1/brand-move/jobs/${id}`));
    return job.state !== "running" && job;
  });
}

export async function resultOf(
  person: Client,
  action: string,
  body: object,
): Promise<BrandExportResult & BrandImportResult> {
  const { error, result } = await ended(person, action, body);
  assert.equal(error, undefined);
  // The cast covers both kinds of job, so a caller may read only the fields that its own action
  // yields.
  return result as BrandExportResult & BrandImportResult;
}

/**
 * Takes the server's own owner, so it only fits workspaces in which that person has a role.
 */
export function ownerIn(server: InProcessServer, workspace_id: string): Client {
  const { person_id } = server.owner;
  const [assignment] = server.inside.roles.assignments.listByPerson(person_id, { workspace_id });
  const { token } = server.inside.identity.issue("session", person_id, workspace_id);
  return server.stranger.with({ authorization: `Bearer ${token}`, "x-assignment": assignment?.id ?? "" });
}
