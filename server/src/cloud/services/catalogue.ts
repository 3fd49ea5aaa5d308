/*
 * Keeps the last fetched list of paid services in the shared state file and decides when the cloud
 * is asked again. A view answers from the file while the copy is fresh; otherwise it fetches,
 * stores and then reads the file back. When the fetch fails, the view still resolves, with the
 * stored copy and a notice.
 */
import type { ServiceCatalogueView } from "@plenvaro/api/routes/cloud/services";
import type { PaidService } from "@plenvaro/contracts/cloud";
import { HOUR_MS } from "@plenvaro/contracts/durations";
import type { JsonFile } from "@plenvaro/core";
import { messageOf } from "@quorvane-ai/kiv-error";
import { z } from "zod";
import type { Brand } from "../../assembly/brand.ts";
import type { CloudPort } from "../cloud-port.ts";
import { SERVICE_ACTOR, SERVICE_ORDER_CLOUD_PATHS, serviceAnswer } from "./cloud-orders.ts";
import { type ServicesState, servicesIn } from "./state.ts";

export const CATALOG_TTL_MS = 6 * HOUR_MS;
export const PLENVARO_SERVICES_NOT_LINKED = "关联 Plenvaro 账号之后，才能看服务目录和下单。";
export const PLENVARO_SERVICES_REAUTH_TEXT = "云账号的关联过期了。去「设置 → 账号与积分」重新登录一次。";
const STALE = "这会儿取不到最新的服务目录，先用上一次的。";

/**
 * The entries stay unchecked here, so an odd one doesn't fail the whole answer; servicesIn turns
 * them into services.
 */
const Fetched = z.object({ services: z.array(z.unknown()), at: z.string() });

export interface ServiceCatalogue {
  /** What was fetched last. It asks nobody. */
  cached(): PaidService[];
  view(force?: boolean): Promise<ServiceCatalogueView>;
  /** At today's price, since the cloud takes an order at no other. */
  find(id: string): Promise<PaidService | undefined>;
}

export function createCatalogue(brand: Brand, cloud: CloudPort, file: JsonFile<ServicesState>): ServiceCatalogue {
  const { clock, events } = brand;

  function isFresh({ catalogue, needs_renewal }: ServicesState): boolean {
    if (!catalogue || needs_renewal) return false;
    // A copy fetched at 08:00 is fresh until just before 14:00. At exactly six hours it is fetched
    // anew.
    return Date.parse(clock.now()) - Date.parse(catalogue.fetched_at) < CATALOG_TTL_MS;
  }

  async function refresh(): Promise<void> {
    const action = "取服务目录";
    const fetched = serviceAnswer(await cloud.call(SERVICE_ORDER_CLOUD_PATHS.catalogue), action, Fetched);
    const services = servicesIn(fetched.services);
    // Read before the write below, or the comparison after it would always find the two equal.
    const before = file.read().catalogue?.at;
    const catalogue = { services, at: fetched.at, fetched_at: clock.now() };
    // Spreads the whole state, since the offers and declines live in the same file and must
    // survive.
    file.write({ ...file.read(), catalogue, needs_renewal: false });
    // Fetching an unchanged catalogue renews fetched_at but appends no event.
    if (before === fetched.at) return;
    const payload = { services: services.length };
    events.append({ type: "plenvaro_service.catalog_refreshed", actor: SERVICE_ACTOR, payload });
  }

  const cached = (): PaidService[] => file.read().catalogue?.services ?? [];

  async function view(force = false): Promise<ServiceCatalogueView> {
    if (!cloud.linked()) return { linked: false, services: [], notice: PLENVARO_SERVICES_NOT_LINKED };
    if (!force && isFresh(file.read())) return { linked: true, services: cached() };
    try {
      await refresh();
      return { linked: true, services: cached() };
    } catch (error) {
      if (needsRenewal(error)) {
        // Makes isFresh fail, so later views ask the cloud until a refresh succeeds and clears the
        // mark.
        file.write({ ...file.read(), needs_renewal: true });
        return { linked: true, services: cached(), notice: PLENVARO_SERVICES_REAUTH_TEXT, reauth: true };
      }
      return { linked: true, services: cached(), notice: file.read().catalogue ? STALE : messageOf(error) };
    }
  }

  return { cached, view, find: async (id) => (await view(true)).services.find((service) => service.id === id) };
}

/** The cloud refuses the token, or what the link allows. */
function needsRenewal(error: unknown): boolean {
  return error instanceof Error && "code" in error && ["unauthenticated", "forbidden"].includes(String(error.code));
}
