import { storefrontPlatformOf } from "@plenvaro/contracts/team";
import type { Brand } from "../../assembly/brand.ts";
import type { Profile } from "../profile/records.ts";

export interface ConnectorService {
  service: string;
  label?: string;
  /** The kind of connection that it serves. */
  kind?: string;
}

/** What the wizard asks of a brand's connections. */
export interface WizardConnections {
  /** In the order in which they are offered. */
  services(): ConnectorService[];
  /** The kinds of connection that a role works with. */
  needsOf(role_id: string): { kind: string; required: boolean }[];
  connectedKinds(): string[];
  /** The candidate that a vendor's name, as a person wrote it, stands for. */
  matchVendorService(stated: string | undefined, candidates: { service: string; label: string }[]): string | undefined;
}

/** For the feature of connections to fill. Until then the wizard asks for none. */
export interface ConnectionsSlot {
  connectionsOf?: (brand: Brand) => Promise<WizardConnections>;
}

export interface ProviderPick {
  service: string;
  required: boolean;
}

export interface ConnectionAsk extends ProviderPick {
  kind: string;
}

export interface PlatformCliHint {
  id: string;
  label: string;
  position_id: string;
  tutorial: string;
}

const SHOP_KINDS: ReadonlySet<string> = new Set(["shop"]);

/** By connection kind: the fact in which a brand names its vendor. */
const VENDOR_CHOICE_FIELDS: ReadonlyMap<string, "email_service"> = new Map([["email_marketing", "email_service"]]);

/** By storefront platform. A hint points to the first of a tool's positions. */
const PLATFORM_CLIS = new Map([
  [
    "shopify",
    {
      id: "shopify-cli",
      label: "Shopify CLI",
      roles: ["site.shopify-theme", "site.shopify-build"],
      positions: ["site"],
      tutorial: "https://shopify.dev/docs/api/shopify-cli",
    },
  ],
]);

/** One for each kind that the roles need and something can serve. */
export function connectionAsks(connections: WizardConnections, profile: Profile, roleIds: string[]): ConnectionAsk[] {
  const needs = Map.groupBy(
    roleIds.flatMap((id) => connections.needsOf(id)),
    ({ kind }) => kind,
  );
  return [...needs].flatMap(([kind, wanted]) => {
    const isRequired = wanted.some(({ required }) => required);
    const pick = pickProvider(connections, profile, kind, isRequired);
    return pick ? { kind, ...pick } : [];
  });
}

function providersOf(connections: WizardConnections, profile: Profile, kind: string): ConnectorService[] {
  if (!SHOP_KINDS.has(kind)) return connections.services().filter((service) => service.kind === kind);
  const platform = storefrontPlatformOf(profile.storefront_platform);
  return connections.services().filter(({ service }) => platform?.supported && service === platform.connector_service);
}

function pickProvider(
  connections: WizardConnections,
  profile: Profile,
  kind: string,
  required: boolean,
): ProviderPick | undefined {
  const candidates = providersOf(connections, profile, kind).map(({ service, label = service }) => ({
    service,
    label,
  }));
  const [first] = candidates;
  const field = VENDOR_CHOICE_FIELDS.get(kind);
  if (!first) return undefined;
  if (!field) return { service: first.service, required };
  const stated = connections.matchVendorService(profile[field], candidates);
  if (stated) return { service: stated, required };
  // Nobody is made to sign up with a vendor that they never named.
  return { service: first.service, required: required && connections.connectedKinds().includes(kind) };
}

export function platformCliOf(platform: string | undefined, roleIds: readonly string[]): PlatformCliHint | undefined {
  const cli = PLATFORM_CLIS.get(platform ?? "");
  const position_id = cli?.positions[0];
  if (!cli || !position_id || !cli.roles.some((id) => roleIds.includes(id))) return undefined;
  return { id: cli.id, label: cli.label, position_id, tutorial: cli.tutorial };
}
