/** For countries with several zones, of which the platform names first the one that is first in the alphabet. */
export const MARKET_ZONE: ReadonlyMap<string, string> = new Map([
  ["AR", "America/Argentina/Buenos_Aires"],
  ["AU", "Australia/Sydney"],
  ["BR", "America/Sao_Paulo"],
  ["CA", "America/Toronto"],
  ["CL", "America/Santiago"],
  ["CN", "Asia/Shanghai"],
  ["DE", "Europe/Berlin"],
  ["EC", "America/Guayaquil"],
  ["ES", "Europe/Madrid"],
  ["ID", "Asia/Jakarta"],
  ["KZ", "Asia/Almaty"],
  ["MN", "Asia/Ulaanbaatar"],
  ["MX", "America/Mexico_City"],
  ["MY", "Asia/Kuala_Lumpur"],
  ["NZ", "Pacific/Auckland"],
  ["PT", "Europe/Lisbon"],
  ["RU", "Europe/Moscow"],
  ["UA", "Europe/Kyiv"],
  ["US", "America/New_York"],
  ["UZ", "Asia/Tashkent"],
]);

/** The zone of a country's main market, from its two-letter code. */
export function marketTimeZone(country: string | undefined): string | undefined {
  const region = country?.trim().toUpperCase() ?? "";
  if (!/^[A-Z]{2}$/.test(region)) return undefined;
  return MARKET_ZONE.get(region) ?? new Intl.Locale("und", { region }).getTimeZones()?.[0];
}
