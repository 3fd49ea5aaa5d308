import type { ContentStore } from "@plenvaro/skills/content";
import type { Conflicts } from "../conflicts.ts";
import type { ContentSettings } from "../settings.ts";
import type { SkillBases } from "../skill-bases.ts";
import type { Effects } from "./effects.ts";

/** What the official content of all brands has in common. */
export interface OfficialContext {
  /** Sealed. */
  store: ContentStore;
  bases: SkillBases;
  effects: Effects;
  /** For clashes in personal layers, which whoever applies an update may not see. */
  conflicts: Conflicts;
  settings: ContentSettings;
  atRestKey: Uint8Array;
}
