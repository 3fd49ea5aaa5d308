import { localParts } from "@plenvaro/contracts/text";

/** The calendar day of an instant in a zone, as "2026-05-01". Nothing readable gives "". */
export function localDayKey(iso: string, timeZone: string): string {
  if (Number.isNaN(Date.parse(iso))) return "";
  try {
    return localParts(iso, timeZone).date;
  } catch {
    // Refusing a zone's name is the only way in which `Intl` says that it doesn't know it.
    return localParts(iso, "UTC").date;
  }
}
