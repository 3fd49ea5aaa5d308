/*
 * Answers for a brand's credit balance, this month's usage by member and the spending caps, and
 * sends a notice when the credits run low. The caps lie in the cloud settings file and are clamped
 * both when read and when written here, while the day's spending comes from the local meter and
 * not from the cloud. The balance watcher keeps its is_low flag in the same file, so both writers
 * spread the current settings before they replace their own field.
 */
import { ApiError, holdsOwnerRole } from "@plenvaro/api";
import type { CreditsPort } from "@plenvaro/api/routes/cloud/credits";
import { clampDataCreditCaps, type DataCreditCaps } from "@plenvaro/contracts/cloud";
import { numberOf } from "@plenvaro/contracts/lenient";
import type { JsonFile } from "@plenvaro/core";
import { z } from "zod";
import type { Brand } from "../assembly/brand.ts";
import { notifications } from "../notifications/feature.ts";
import { creditsLowNotification } from "../notifications/index.ts";
import { type CloudPort, startOfMonth } from "./cloud-port.ts";
import type { DataCreditMeter } from "./data/credit-meter.ts";
import { fillMemberUsage } from "./data/member-usage.ts";
import { unwrap } from "./data/unwrap.ts";
import type { CloudSettings } from "./settings.ts";

/** Below it the owner is told. */
export const LOW_CREDITS = 20;

const Amounts = z.object({
  credits: z.number().default(0),
  quantity: z.number().default(0),
  calls: z.number().default(0),
  blocks: z.record(z.string(), z.number()).default({}),
});
/**
 * A missing unattributed part is parsed as {} and so becomes zeros with empty blocks, whereas a
 * row without a key fails the whole report.
 */
const Usage = z.object({
  rows: z.array(Amounts.extend({ key: z.string() })),
  unattributed: Amounts.prefault({}),
  total_credits: z.number().default(0),
});

/** What a brand's people see of its credits, and what its owner sets. */
export type CreditsDesk = Omit<CreditsPort, "setCaps"> & {
  setCaps(actor: unknown, caps: Partial<DataCreditCaps>): Promise<DataCreditCaps>;
};

export function createCreditsDesk(
  brand: Brand,
  cloud: CloudPort,
  file: JsonFile<CloudSettings>,
  meter: DataCreditMeter,
): CreditsDesk {
  const { identity } = brand.server;
  const capsNow = () => clampDataCreditCaps(file.read().caps);
  return {
    credits: () => cloud.credits(),
    async usage(actor) {
      const from = encodeURIComponent(startOfMonth(brand));
      const action = "取这个月的用量";
      const answer = unwrap(await cloud.call(`/v1/wallet/usage?group=member&from=${from}`), action);
      const { data: report } = Usage.safeParse(answer);
      if (!report) throw new ApiError("provider_error", `云上${action}的回答读不懂，更新到最新版再试。`);
      const active = identity.members(brand.id).map(({ person_id }) => person_id);
      const names = new Map(active.flatMap((id) => [[id, identity.getPerson(id)?.name ?? id] as const]));
      // The request to the cloud names no person, so the narrowing to the caller's own row happens
      // here.
      const scope = holdsOwnerRole(brand.server, actor) ? "all" : "self";
      return fillMemberUsage(report, { scope, self: actor.person_id, names, active });
    },
    caps: async () => ({ ...capsNow(), day_spent_credits: meter.daySpent() }),
    async setCaps(_actor, caps) {
      // The change is laid over the current caps before clamping, so a cap that is left out goes
      // in with its present value.
      file.write({ ...file.read(), caps: clampDataCreditCaps({ ...capsNow(), ...caps }) });
      return capsNow();
    },
    async setCapabilitySources(_actor, { capability, ...route }) {
      return { capability, ...cloud.setCapabilitySources(capability, route) };
    },
  };
}

/** Tells the owner once that the credits run low, and again only after they have risen. */
export function watchBalance(brand: Brand, file: JsonFile<CloudSettings>): (balance: object) => void {
  return (balance) => {
    const available = numberOf("available" in balance ? balance.available : undefined);
    if (available === undefined) return;
    const is_low = available < LOW_CREDITS;
    // Only a crossing of the limit gets past here: a fall from 20 to 19 does, a further fall to 12
    // does not, and a rise to 20 clears the flag for the next time.
    if (is_low === file.read().is_low) return;
    const owner = brand.anchor()?.person_id;
    if (is_low && owner !== undefined) {
      brand.server.shared(notifications).notify(creditsLowNotification(brand.id, owner, available));
    }
    // Written after the notice, so if notify throws, the flag stays as it was and the next low
    // balance tries again.
    file.write({ ...file.read(), is_low });
  };
}
