export type TimeZoneResult =
  | { readonly kind: "accepted"; readonly timeZone: string }
  | { readonly kind: "rejected"; readonly reason: "blank" | "padded" | "not_area_location" | "not_canonical_shape" }
  | { readonly kind: "rejected"; readonly reason: "unsupported"; readonly cause: unknown };

const ZONE_SHAPE = /^(?:UTC|[A-Za-z][\w+.-]*(?:\/[\w+.-]+)+)$/;

/**
 * The one name under which a zone is stored and compared: "UTC" or an IANA Area/Location. It is what `Intl` resolves,
 * which may be the older of two names ("Asia/Calcutta" for "Asia/Kolkata"). `Temporal` would keep both apart.
 */
export function canonicalizeTimeZone(value: string): TimeZoneResult {
  if (value === "") return { kind: "rejected", reason: "blank" };
  if (value.trim() !== value) return { kind: "rejected", reason: "padded" };
  if (!ZONE_SHAPE.test(value)) return { kind: "rejected", reason: "not_area_location" };
  let timeZone: string;
  try {
    ({ timeZone } = new Intl.DateTimeFormat("en-US", { timeZone: value }).resolvedOptions());
  } catch (cause) {
    return { kind: "rejected", reason: "unsupported", cause };
  }
  if (!ZONE_SHAPE.test(timeZone)) return { kind: "rejected", reason: "not_canonical_shape" };
  return { kind: "accepted", timeZone };
}

/** The zone that a client says it is in, when it is one. */
export function canonicalClientTimeZone(value: string): string | undefined {
  const result = canonicalizeTimeZone(value);
  return result.kind === "accepted" ? result.timeZone : undefined;
}
