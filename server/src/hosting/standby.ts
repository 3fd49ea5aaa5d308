/*
 * Moves a brand between this computer and its standby copy in the cloud, and tells how that copy
 * stands. Packages go through the shared copies; status, price and stop are direct cloud calls.
 * They meet in `lastKnown`, which is held in memory: a view or a switch sets it, a successful stop
 * clears it, and the calendar row reads it without asking the cloud.
 */
import type { StandbyPort } from "@plenvaro/api/routes/cloud/hosting";
import type { StandbySource } from "@plenvaro/work";
import { z } from "zod";
import type { Brand } from "../assembly/brand.ts";
import { askCloud, cloudAnswerOf, cloudLinkOf, NOT_LINKED, requireCloudLink } from "../assembly/cloud-link.ts";
import type { CloudCopies } from "./cloud-copies.ts";

export interface Standby extends StandbyPort {
  /** As the cloud last told it. */
  calendarRow(): StandbySource | undefined;
}

/**
 * Loose, so fields that aren't named here are kept on parsing; only `status` must be there.
 */
const CloudView = z.looseObject({ status: z.string(), period_end: z.string().optional() });
const Price = z.looseObject({});
const NOT_STARTED = "云上没能开起来。";

/** A copy of the brand in the cloud, which serves its people while this computer is off. */
export function createStandby(brand: Brand, copies: CloudCopies): Standby {
  const segment = encodeURIComponent(brand.id);
  const path = `/v1/standby/workspaces/${segment}`;
  const call = { signal: brand.disposal };
  let lastKnown: z.infer<typeof CloudView> | undefined;

  function addressesAt(base: string) {
    const remote_url = `${base}/standby/${segment}`;
    return { remote_url, embed_snippet: `<script src="${remote_url}/widget.js" async></script>` };
  }

  return {
    // Undefined until a view or a switch has had an answer. The brand's id comes last, so it wins
    // over a field of that name from the cloud.
    calendarRow: () => lastKnown && { ...lastKnown, workspace_id: brand.id },

    async view() {
      const link = cloudLinkOf(brand);
      if (!link) return { linked: false, reason: NOT_LINKED, remote: false };
      // No copy, or no cloud just now: the view shows what there is.
      const read = <Answer>(from: string, schema: z.ZodType<Answer>) =>
        askCloud(link, from, call, "")
          .then((response) => cloudAnswerOf(response, schema, ""))
          .catch(() => undefined);
      // Neither read rejects, so a missing price doesn't hide the status, nor the other way round.
      const [cloud, seat_price] = await Promise.all([read(path, CloudView), read("/v1/standby/price", Price)]);
      // A failed read keeps the earlier answer for the calendar, while the view below shows only
      // what was just read.
      lastKnown = cloud ?? lastKnown;
      return {
        linked: true,
        remote: Boolean(brand.server.env.PLENVARO_SERVER_URL?.trim()),
        ...(cloud && { cloud, ...addressesAt(link.base) }),
        ...(seat_price && { seat_price }),
      };
    },

    async switchToCloud({ seats, force }) {
      const { base } = requireCloudLink(brand);
      const start = `${path}/import?seats=${seats}${force ? "&force=true" : ""}`;
      const { response, bytes } = await copies.send({ path: start, series: "standby", failure: NOT_STARTED }, "POST");
      lastKnown = await cloudAnswerOf(response, CloudView, NOT_STARTED);
      return { status: lastKnown.status, period_end: lastKnown.period_end, bytes, ...addressesAt(base) };
    },

    async bringHome() {
      const link = requireCloudLink(brand);
      const home = await copies.fetch({
        path: `${path}/export`,
        series: "from-cloud",
        failure: "云上那一份没能导出来。",
      });
      // Comes after the fetch, so a copy that couldn't be brought home is not stopped. A failed
      // stop doesn't fail the call: the package is here, and `stopped` is false.
      const stopped = await askCloud(link, `${path}/stop`, { ...call, method: "POST" }, "").then(
        () => true,
        () => false,
      );
      if (stopped) lastKnown = undefined;
      return { ...home, stopped };
    },
  };
}
