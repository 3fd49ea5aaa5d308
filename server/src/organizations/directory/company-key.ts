import { createHash } from "node:crypto";
import type { Organization } from "@plenvaro/api";
import { normalizeCompanyName } from "@plenvaro/contracts";

/** The same for one company on every installation, however its name is written. A digest, since it is shown to others. */
export function companyKey({ legal_name, domain = "" }: Pick<Organization, "legal_name" | "domain">): string {
  const host = domain
    .trim()
    .toLowerCase()
    .replace(/^www\./, "");
  return createHash("sha256")
    .update(`${normalizeCompanyName(legal_name)}|${host}`)
    .digest("hex");
}
