/*
 * Turns the hosting routes' calls into cloud requests, under one path made from the brand's id.
 * Reading the state, ordering and cancelling differ only in the HTTP method, while the data itself
 * travels through the shared copies by way of the snapshot path. The state read looks for a link
 * first and answers an unlinked brand with a reason.
 */
import type { HostedRelayPort } from "@plenvaro/api/routes/cloud/hosting";
import { z } from "zod";
import type { Brand } from "../assembly/brand.ts";
import { askCloud, cloudAnswerOf, cloudLinkOf, NOT_LINKED, requireCloudLink } from "../assembly/cloud-link.ts";
import type { CloudCopies } from "./cloud-copies.ts";

/**
 * A plain zod object drops unknown keys when it parses, so `linked` in `ask` can't be overwritten
 * by a field of that name.
 */
const Hosted = z.object({ state: z.string() });

/** The owner's side of a hosted instance: it is ordered, given its first data and called back from here. */
export function createHostedRelay(brand: Brand, copies: CloudCopies): HostedRelayPort {
  const path = `/v1/hosted/workspaces/${encodeURIComponent(brand.id)}`;
  const snapshot = `${path}/snapshot`;

  async function ask(method: "GET" | "POST" | "DELETE", failure: string) {
    const response = await askCloud(requireCloudLink(brand), path, { method, signal: brand.disposal }, failure);
    return { linked: true as const, ...(await cloudAnswerOf(response, Hosted, failure)) };
  }

  return {
    relayHosted: async () =>
      cloudLinkOf(brand) ? ask("GET", "没能读到托管的状态。") : { linked: false, reason: NOT_LINKED },
    relayHostedSubscribe: () => ask("POST", "托管没能开通。"),
    relayHostedCancel: () => ask("DELETE", "托管没能停掉。"),
    relayHostedBringHome: () =>
      copies.fetch({ path: snapshot, series: "from-hosted", failure: "托管的那一份没能取回来。" }),
    async relayHostedSeed() {
      const { bytes } = await copies.send(
        { path: snapshot, series: "hosted-seed", failure: "数据没能推上去。" },
        "PUT",
      );
      return { bytes };
    },
  };
}
