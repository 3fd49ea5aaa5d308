import type { ComputerUseView } from "@plenvaro/api/routes/computer/computer-use";
import type { EventEnvelope } from "@plenvaro/contracts";
import { MINUTE_MS } from "@plenvaro/contracts/durations";
import type { RunRequest } from "@plenvaro/contracts/runs";
import type { Brand } from "../assembly/brand.ts";
import { runs } from "../runs/feature.ts";
import { resumption } from "../runs/resumption/feature.ts";
import { computerUse } from "./feature.ts";
import { clampMinutes } from "./settings.ts";

const CARD_KIND = "computer_use";

/** What a run needs to start the driver. Without `granted_until` it may only ask for the computer. */
export interface ComputerUseField {
  command: string;
  args: string[];
  minutes: number;
  granted_until?: string;
  grant_id?: string;
}

export interface ComputerGrants {
  /** Uses up the matter's grant: it serves one run. */
  forRun(run: { role_id: string; matter_id: string }): Promise<ComputerUseField | undefined>;
  /** Raises the card on which a run asks for the computer. Nothing for a run that may not ask. */
  request(request: RunRequest, reason: string): Promise<{ approval_item_id: string } | undefined>;
  onDecided(event: EventEnvelope): Promise<void>;
  endUse(matter_id: string | undefined): void;
  /** When each use in progress ends. */
  usedUntil(): number[];
  /** Also drops the grants that no run has taken yet. Gives the number of uses that were in progress. */
  stopAll(): Promise<number>;
}

/** In memory only: after a restart the computer has to be asked for again. */
export async function createComputerGrants(brand: Brand): Promise<ComputerGrants> {
  const permissions = await brand.use(resumption);
  const now = () => Date.parse(brand.clock.now());
  const view = async () => (await brand.server.shared(computerUse)()).view();
  const minutesByPendingCard = new Map<string, number>();
  const grantsByMatter = new Map<string, { grant_id: string; until_ms: number }>();
  const untilByMatterInUse = new Map<string, number>();

  return {
    async forRun({ role_id, matter_id }) {
      const { driverArgs } = await import("./self-check.ts");
      const current = await view();
      const command = driverFor(current, role_id);
      if (command === undefined) return undefined;
      const field = { command, args: driverArgs(current.platform), minutes: current.minutes };
      const grant = grantsByMatter.get(matter_id);
      grantsByMatter.delete(matter_id);
      if (!grant || grant.until_ms <= now()) return field;
      untilByMatterInUse.set(matter_id, grant.until_ms);
      return { ...field, granted_until: new Date(grant.until_ms).toISOString(), grant_id: grant.grant_id };
    },
    async request(request, reason) {
      const current = await view();
      if (driverFor(current, request.actor.role_id) === undefined) return undefined;
      const { minutes } = current;
      const title = `允许 AI 操作这台电脑 ${minutes} 分钟吗`;
      const question = { kind: CARD_KIND, key: CARD_KIND, title, summary: reason, payload: { reason, minutes } };
      const { id } = await permissions.ask(request, question);
      minutesByPendingCard.set(id, minutes);
      return { approval_item_id: id };
    },
    async onDecided(event) {
      const card_id = event.subject?.id ?? "";
      const asked = minutesByPendingCard.get(card_id);
      if (asked === undefined) return;
      // A card that was put off or rejected can still be opened again and approved, so its entry stays.
      const permission = permissions.permissionOf(event, ({ kind }) => kind === CARD_KIND);
      if (!permission) return;
      minutesByPendingCard.delete(card_id);
      const { allowed, enabled } = await view();
      if (!allowed || !enabled) return;
      const minutes = clampMinutes(permission.payload.minutes, asked);
      grantsByMatter.set(permission.matter_id, { grant_id: card_id, until_ms: now() + minutes * MINUTE_MS });
      await permissions.resume(permission, `已允许操作这台电脑 ${minutes} 分钟，接着做刚才停下的那一步`);
    },
    endUse: (matter_id = "") => void untilByMatterInUse.delete(matter_id),
    usedUntil: () => [...untilByMatterInUse.values()].filter((until) => until > now()),
    async stopAll() {
      const matters = new Set(untilByMatterInUse.keys());
      grantsByMatter.clear();
      untilByMatterInUse.clear();
      const manager = brand.peek(runs);
      if (!manager) return matters.size;
      const using = manager.active().filter(({ matter_id }) => matters.has(matter_id));
      await Promise.all(using.map(({ run_id }) => manager.stopRun(run_id, "电脑操控被停下了，这次就做到这里。")));
      return matters.size;
    },
  };
}

function driverFor({ allowed, enabled, roles, driver }: ComputerUseView, role_id: string): string | undefined {
  return allowed && enabled && roles.includes(role_id) ? driver.path : undefined;
}
