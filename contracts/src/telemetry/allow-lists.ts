/** The one form in which a property's value may leave the house. */
export type PropertyRule =
  | { kind: "enum"; values: readonly string[] }
  | { kind: "int"; max: number }
  | { kind: "code" | "route" | "error_name" | "version" | "opaque_id" | "bool" | "testid" };

export type PropertyRules = Readonly<Record<string, PropertyRule>>;

export interface TelemetryAllowLists {
  /** The events of the product analytics, each with its own properties. */
  events: Readonly<Record<string, PropertyRules>>;
  /** Valid on every event. */
  common: PropertyRules;
  /** What the analytics client adds by itself. */
  client: PropertyRules;
  /** Copied unchecked into the snapshots of a session replay. */
  replay: readonly string[];
  ga4Events: readonly string[];
  ga4Params: PropertyRules;
  testids: readonly string[];
  /** ":x" marks a part that varies, such as a record's id. */
  testidTemplates: readonly string[];
}

/** All that telemetry may say. A feature that reports something adds its rows here, where they can be reviewed. */
export const TELEMETRY_ALLOW_LISTS: TelemetryAllowLists = {
  events: {
    $autocapture: { testid: { kind: "testid" } },
    card_decided: { kind: { kind: "code" }, decision: { kind: "code" } },
  },
  common: {
    app_version: { kind: "version" },
    lang: { kind: "enum", values: ["zh", "en"] },
    route: { kind: "route" },
  },
  client: {
    distinct_id: { kind: "opaque_id" },
    $session_id: { kind: "opaque_id" },
    $window_id: { kind: "opaque_id" },
    $lib_version: { kind: "version" },
  },
  replay: ["$snapshot_data", "$snapshot_bytes"],
  ga4Events: [],
  ga4Params: {},
  testids: [],
  testidTemplates: [],
};
