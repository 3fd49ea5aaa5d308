import { defaultLogRedactor, type ExecutionResult } from "@plenvaro/contracts";
import type { Feature } from "../../assembly/feature.ts";
import type { Server } from "../../assembly/server.ts";

/** What carrying a card out needs of the server. */
export type ExecutionHost = Pick<Server, "features" | "brands" | "report">;

/** Runs `work` with the brand's module of a feature. When that can't be built nothing was tried, so nothing is unknown. */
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
    server.report(`The feature "${feature.name}" could not be built for an approved card`, error);
    const reason = defaultLogRedactor(error instanceof Error ? error.message : String(error));
    const message = `「${feature.name}」没能启动，什么都还没做，可以重试：${reason}`;
    return { status: "failed", error: { message, retryable: true } };
  }
  return work(module);
}
