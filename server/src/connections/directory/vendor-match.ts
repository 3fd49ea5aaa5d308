const SHORTEST_KEY = 3;

/** The service that a vendor's name, as somebody wrote it, stands for. */
export function matchVendorService(
  stated: string | undefined,
  candidates: readonly { service: string; label: string }[],
): string | undefined {
  const wanted = vendorKey(stated ?? "");
  if (wanted.length < SHORTEST_KEY) return undefined;
  return candidates.find(({ service, label }) =>
    [vendorKey(service), vendorKey(label)].some(
      (key) => key.length >= SHORTEST_KEY && (wanted.includes(key) || key.includes(wanted)),
    ),
  )?.service;
}

/** Without case, blanks and punctuation. */
function vendorKey(name: string): string {
  return name
    .normalize("NFKC")
    .toLowerCase()
    .replace(/[^\p{L}\p{N}]/gu, "");
}
