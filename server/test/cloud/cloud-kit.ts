import type { TestContext } from "node:test";
import type { ApprovalItem } from "@plenvaro/contracts";
import { dataOf, type InProcessServer, type Person, sample, startTestServer } from "@plenvaro/server/testing";
import { type ServedCloud, serveCloud } from "@plenvaro/stand-ins/cloud";
import type { Feature } from "../../src/assembly/feature.ts";
import { CLOUD_TOKEN_SECRET_ID } from "../../src/assembly/cloud-link.ts";

/** A server whose startup brand is linked to a cloud of its own. */
export async function startLinked(t: TestContext, features: readonly Feature[] = []) {
  const cloud = await serveCloud();
  // The address ends in a slash here, unlike where tests log in themselves, so both spellings get
  // used.
  const server = await startTestServer(t, {
    features: [sample, ...features],
    env: { PLENVARO_CLOUD_BASE_URL: `${cloud.url}/` },
  });
  t.after(() => cloud.close());
  cloud.frame.now = () => server.now();
  link(cloud, server, server.owner);
  return { cloud, server, owner: server.owner };
}

export function link(cloud: ServedCloud, server: InProcessServer, { workspace_id }: Person): void {
  secretsOf(server, workspace_id).put(CLOUD_TOKEN_SECRET_ID, { token: cloud.frame.link(workspace_id) });
}

export const secretsOf = (server: InProcessServer, workspace_id: string) =>
  server.inside.brands.forWorkspace(workspace_id).secrets;

/**
 * Needs the sample feature, which startLinked always loads ahead of the features it is given.
 */
export async function propose(person: Person, text: string): Promise<string> {
  return (await dataOf(person.post<ApprovalItem>("/v1/sample/drafts", { text }))).id;
}
