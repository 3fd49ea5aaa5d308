/** The ways to confine a command. */
export type Rung = "bwrap" | "landlock" | "seatbelt" | "windows-acl";

/** "partial": some changes that the policy forbids still get through. */
export type Enforcement = "full" | "partial";

export type ProbeResult = Enforcement | "unusable";

/** What this machine confines commands with. */
export type Verdict = "unavailable" | { readonly runner: Rung; readonly enforcement: Enforcement };

/** The candidates of each platform, the best one first. */
export const PLATFORM_CHAINS: Partial<Record<NodeJS.Platform, readonly Rung[]>> = {
  linux: ["bwrap", "landlock"],
  darwin: ["seatbelt"],
  win32: ["windows-acl"],
};

/** What a rung enforces that is taken without a probe. Landlock has no entry: only its probe can tell. */
export const STATIC_ENFORCEMENT: Partial<Record<Rung, Enforcement>> = {
  bwrap: "full",
  seatbelt: "full",
  "windows-acl": "partial",
};
