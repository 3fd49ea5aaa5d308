import type { PaidService } from "@plenvaro/contracts/cloud";
import type { JsonFileForm } from "@plenvaro/core";
import { isRecord } from "@quorvane-ai/kiv-util-values";
import { z } from "zod";

const Text = z.string().catch("");

const MenuItem = z.looseObject({ id: z.string(), credits_per_unit: z.number(), min_quantity: z.number().default(1) });
const Question = z.looseObject({ id: z.string(), label_zh: Text });
const Milestone = z.looseObject({ id: z.string(), share_percent: z.number() });

const Service = z.looseObject({
  id: z.string().min(1),
  kind: z.enum(["standard", "custom"]),
  label_zh: z.string(),
  label_en: Text,
  summary_zh: Text,
  summary_en: Text,
  provider_label: Text,
  pricing_mode: Text,
  price_credits: z.number().optional(),
  from_credits: z.number().optional(),
  menu: z.array(MenuItem).optional(),
  milestones: z.array(Milestone).optional(),
  questions: z.array(Question).default([]),
  promise: z.object({ accept_hours: z.number(), deliver_hours: z.number() }),
  revisions: z.number().default(0),
  auto_accept_hours: z.number().default(0),
  landing: Text,
  available: z.boolean(),
  intents: z.array(z.string()).default([]),
  positions: z.array(z.string()).default([]),
  blockers: z.array(z.string()).optional(),
});

/** One that this version doesn't understand can't be ordered here, and is left out. */
export function servicesIn(list: readonly unknown[]): PaidService[] {
  return list.flatMap((entry) => (Service.safeParse(entry).data as PaidService | undefined) ?? []);
}

export interface ServicesState {
  version: 1;
  catalogue?: { services: PaidService[]; at: string; fetched_at: string };
  /** The cloud no longer takes the link, so the catalogue is asked for each time until it does. */
  needs_renewal: boolean;
  /** The services that each conversation has been offered. The oldest conversation comes first. */
  offered: [conversation: string, service_ids: string[]][];
  /** By who and what: until when a service isn't offered again. */
  declined: Record<string, string>;
}

export const SERVICES_STATE_FORM: JsonFileForm<ServicesState> = {
  initial: { version: 1, needs_renewal: false, offered: [], declined: {} },
  parse(json) {
    if (!isRecord(json) || json.version !== 1 || !Array.isArray(json.offered) || !isRecord(json.declined)) {
      throw new Error("not the state of the paid services");
    }
    return json as unknown as ServicesState;
  },
};
