import { pricingBlockOf } from "@plenvaro/contracts/cloud";
import type { CloudStandIn } from "../cloud.ts";
import { SAMPLE_PRICING_CATALOG } from "./price-list.ts";

const USED = [
  { block: "ai", credits: 8.2, calls: 41 },
  { block: "data", credits: 3.2, calls: 16 },
  { block: "service", credits: 1, calls: 1 },
];

/** Lets a linked workspace look as if it had been at work: some calls of each block of the price list that sells any. */
export function enterSampleUsage({ frame, wallet }: CloudStandIn, workspace_id: string): void {
  const org_id = frame.accounts.activeLinkOfWorkspace(workspace_id)?.cloud_org_id;
  if (org_id === undefined) throw new Error(`The workspace ${workspace_id} is linked to no account.`);
  for (const { block, credits, calls } of USED) {
    const sold = SAMPLE_PRICING_CATALOG.pricing.entries.find((entry) => pricingBlockOf(entry) === block);
    if (!sold) continue;
    const { capability } = sold;
    const call = { workspace_id, capability, quantity: 1, member: undefined, at: frame.now() };
    for (let count = 0; count < calls; count += 1) wallet.enter(org_id, { ...call, credits: credits / calls });
  }
}
