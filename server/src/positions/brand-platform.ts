import { STOREFRONT_PLATFORMS } from "@plenvaro/contracts/team";

export interface PlatformFacts {
  /** The platform that the brand's profile names. */
  profile(workspace_id: string): string | undefined;
  connectedServices(workspace_id: string): readonly string[];
  writeBack(workspace_id: string, platform_id: string): void;
}

/** The platform of the brand's shop: the one in its profile, or else the only one that it has connected. */
export function resolveBrandPlatform(facts: PlatformFacts, workspace_id: string): string | undefined {
  const stated = facts.profile(workspace_id);
  if (stated !== undefined) return stated;
  const connected = facts.connectedServices(workspace_id);
  const [only, another] = STOREFRONT_PLATFORMS.filter(
    ({ connector_service }) => connector_service !== undefined && connected.includes(connector_service),
  );
  if (!only || another) return undefined;
  facts.writeBack(workspace_id, only.id);
  return only.id;
}
