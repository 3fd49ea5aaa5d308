import type { PluginPackages } from "./plugin-packages.ts";
import type { ProfileContext } from "./profile.ts";

declare module "@quorvane-ai/trellon" {
  interface Context {
    /** What stood behind the profile's name on the command line. */
    appArgs: readonly string[];
    appReady: AppReady;
    /** Stops everything and ends the process with this status. It can't be waited for: the caller is stopped as well. */
    appExit: (code: number) => void;
    profileContext: ProfileContext;
    pluginPackages: PluginPackages;
  }
}

/** Tells when all plugins of the profile have started. */
export interface AppReady {
  /** Calls back at that moment, or at once when it has passed. The function returned takes the wish back. */
  onReady(listener: () => void): () => void;
}
