/** A provider that a person can set up, and where its settings are. */
export interface ConfigurableProvider {
  readonly provider: string;
  readonly displayName: string;
  /** The namespace whose settings hold the provider's profile. */
  readonly settingsNs: string;
  /** The keys from the namespace's value down to the profile. Empty: the value is the profile. */
  readonly settingsPath: readonly string[];
  /** Only the configuration knows the provider, no built-in catalogue does. */
  readonly declared: boolean;
  readonly defaultBaseURL?: string;
  /** Environment variables that override the endpoint. */
  readonly baseURLEnv?: readonly string[];
  readonly nativeAuth?: {
    /** Environment variables that hold the provider's own key. */
    readonly env: readonly string[];
    /** The provider offers a sign-in. */
    readonly oauth: boolean;
  };
  /** What is wrong with the provider's configuration. */
  readonly error?: string;
}

/** A copy that shares no list with the entry. */
export function detachDirectoryEntry(entry: ConfigurableProvider): ConfigurableProvider {
  return structuredClone(entry);
}
