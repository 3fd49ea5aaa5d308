import { recordOf, recordsOf, textOf, textsOf } from "../text/lenient.ts";

/** What a role may need the browser extension for, in the order in which it is shown. A feature adds its own. */
export const EXTENSION_USES = ["reddit_read", "reddit_write", "social_post", "creator_capture", "ads_actions"] as const;
export type ExtensionUse = (typeof EXTENSION_USES)[number];

/** `step`: what the person sets up besides the extension. `plan`: the recurring work that it makes possible. */
const FOLLOW_UPS: Record<ExtensionUse, { step?: string; plan?: string }> = {
  reddit_read: { step: "reddit_login", plan: "reddit_watch" },
  reddit_write: { step: "reddit_login" },
  social_post: { step: "social_login" },
  creator_capture: {},
  ads_actions: { step: "ads_consent" },
};

export interface ExtensionNeed {
  uses: ExtensionUse[];
  role_ids: string[];
}

export function extensionNeedOf(
  roles: readonly { id: string; browser_extension?: { uses: readonly string[] } }[],
): ExtensionNeed | undefined {
  const needing = recordsOf(roles)
    .map((role) => ({ id: textOf(role.id), uses: textsOf(recordOf(role.browser_extension).uses) }))
    .filter(({ uses }) => uses.length > 0);
  if (needing.length === 0) return undefined;
  return { uses: knownUses(needing.flatMap(({ uses }) => uses)), role_ids: distinct(needing.map(({ id }) => id)) };
}

export function extensionFollowOf(uses: readonly string[]): { steps: string[]; plans: string[] } {
  const followUps = knownUses(textsOf(uses)).map((use) => FOLLOW_UPS[use]);
  return {
    steps: distinct(followUps.flatMap(({ step }) => step ?? [])),
    plans: distinct(followUps.flatMap(({ plan }) => plan ?? [])),
  };
}

function knownUses(uses: string[]): ExtensionUse[] {
  return EXTENSION_USES.filter((use) => uses.includes(use));
}

function distinct(names: string[]): string[] {
  return [...new Set(names)];
}
