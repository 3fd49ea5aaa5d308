import type { Brand } from "../assembly/brand.ts";
import { connections } from "../connections/feature.ts";
import { catalogueEntry } from "../connections/index.ts";
import { mail } from "../mail/feature.ts";

/** What setup cards need of a brand's connections. */
export interface ConnectionDesk {
  /** The service's name for people. Nothing for one that can't be connected. */
  labelOf(service: string): string | undefined;
  /** Connected, and with a credential that works. */
  isReady(service: string): boolean;
}

export async function connectionDeskOf(brand: Brand): Promise<ConnectionDesk> {
  const [{ list }, { mailboxes }] = await Promise.all([brand.use(connections), brand.use(mail)]);
  return {
    labelOf(service) {
      const entry = catalogueEntry(service);
      return entry?.planned === undefined ? entry?.label : undefined;
    },
    isReady(service) {
      // Of the services that the runtime doesn't know, only mailboxes can be connected.
      if (catalogueEntry(service)?.upstream === "local") return mailboxes.mailAccounts().length > 0;
      return list.connectedServices().includes(service);
    },
  };
}
