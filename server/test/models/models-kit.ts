/*
 * Gives the model tests direct access to a running test server's models feature, event log and
 * data files. Completions go through the gateway inside the process rather than over HTTP, with
 * metadata taken from the person asking.
 */
import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import type { Completion, CompletionRequest } from "@plenvaro/model-gateway";
import { models } from "../../src/models/feature.ts";
import type { Models } from "../../src/models/models.ts";
import type { InProcessServer, Person } from "../../src/testing/index.ts";

export const PROVIDERS = "/v1/models/providers";
export const DEFAULTS = "/v1/models/defaults";

export function modelsOf(server: InProcessServer, { workspace_id }: Person = server.owner): Promise<Models> {
  return server.inside.brands.forWorkspace(workspace_id).use(models);
}

export function metaOf({ workspace_id, assignment_id, person_id }: Person): CompletionRequest["meta"] {
  return { workspace_id, assignment_id, person_id, role_id: "common.owner", run_id: "run_1", purpose: "run" };
}

/** One call as a feature makes it. */
export async function ask(
  server: InProcessServer,
  person = server.owner,
  more: Partial<CompletionRequest> = {},
): Promise<Completion> {
  const gateway = (await modelsOf(server, person)).gateway();
  // The extra fields are spread last, so they can replace the messages or the metadata.
  return gateway.complete({ messages: [{ role: "user", content: "Hello" }], meta: metaOf(person), ...more });
}

export function eventsOf(server: InProcessServer, type: string) {
  return server.inside.eventLog.readSync({ workspace_id: server.owner.workspace_id, types: [type] });
}

/**
 * Searches raw bytes, in subdirectories too, leaving out lock files. It finds the text only where
 * it is stored as written, not in an encoded or encrypted form.
 */
export function filesHolding({ dataDir }: InProcessServer, text: string): string[] {
  return readdirSync(dataDir, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile() && !entry.name.endsWith(".lock"))
    .map((entry) => join(entry.parentPath, entry.name))
    .filter((path) => readFileSync(path).includes(text));
}
