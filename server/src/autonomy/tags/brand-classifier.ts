import type { ApprovalInput } from "@plenvaro/contracts";
import type { Brand } from "../../assembly/brand.ts";
import { models } from "../../models/feature.ts";
import type { AskModel } from "./classify.ts";

/** The agent's tool call waits for it. */
const DEADLINE_MS = 20_000;

/** Asks the brand's decision model on the account of the position that proposes. */
export function modelFor(brand: Brand, { role_id = "", proposer, evidence, live }: ApprovalInput): AskModel {
  return async (request) => {
    const meta = {
      workspace_id: brand.id,
      assignment_id: proposer.assignment_id ?? proposer.id,
      role_id,
      run_id: evidence.run_id ?? "autonomy_tag",
      purpose: "classify",
    };
    try {
      const brandModels = await brand.use(models);
      if (!brandModels.configured()) return undefined;
      const stops = live?.signal ? [brand.disposal, live.signal] : [brand.disposal];
      const signal = AbortSignal.any([...stops, AbortSignal.timeout(DEADLINE_MS)]);
      return await brandModels.gateway().decide({ ...request, purpose: "autonomy_tag", meta, signal });
    } catch (error) {
      // The keyword rules take over, and a card that they tagged goes to a person.
      if (!live?.signal?.aborted) brand.server.report("classifying a card", error);
      return undefined;
    }
  };
}
