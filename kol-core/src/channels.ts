import { baseRoleId } from "@plenvaro/contracts/team";

/** The platforms on which creators are found. Each has a role of its own, "kol.youtube" and so on. */
export const KOL_CHANNEL_IDS = ["youtube", "instagram", "tiktok", "facebook", "x"] as const;
export type KolChannel = (typeof KOL_CHANNEL_IDS)[number];

/** The channel that a role works on, in whichever copy or major version. */
export function kolChannelOfRole(roleId: string): KolChannel | undefined {
  const base = baseRoleId(roleId);
  return KOL_CHANNEL_IDS.find((channel) => base === `kol.${channel}`);
}
