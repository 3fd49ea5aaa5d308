import { defaultLogRedactor, type ExecutionResult } from "@plenvaro/contracts";
import { messageOf } from "@quorvane-ai/kiv-error";
import type { Feature } from "../../assembly/feature.ts";
import type { Server } from "../../assembly/server.ts";

/** What carrying a card out needs of the server. */
export type ExecutionHost = Pick<Server, "features" | "brands" | "report">;

/** Runs `work` with the brand's module of a feature, if that can be built. */
export async function withModule<Result>(
  server: ExecutionHost,
  workspace_id: string,
  feature: Feature,
  work: (module: unknown) => Promise<Result>,
): Promise<Result | ExecutionResult> {
  let module: unknown;
  try {
    module = await server.brands.forWorkspace(workspace_id).use(feature);
  } catch (error) {
    return notBegun(server, feature, error);
  }
  return work(module);
}

/** Reports a feature that failed before it tried anything. So nothing is unknown, and the card can be retried. */
export function notBegun(server: ExecutionHost, feature: Feature, error: unknown): ExecutionResult {
  server.report(`The feature "${feature.name}" could not take up an approved card`, error);
  const reason = defaultLogRedactor(messageOf(error));
  const message = `「${feature.name}」没能启动，什么都还没做，可以重试：${reason}`;
  return { status: "failed", error: { message, retryable: true } };
}
