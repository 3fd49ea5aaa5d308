import type { Brand } from "../../assembly/brand.ts";
import { welcomeColleague } from "../directory/modes.ts";
import { organizationOfBrand } from "../directory/standing.ts";

/** Whoever has become a member of a brand is one of its company too, which is then no longer one person's. */
export function admitToCompany(brand: Brand, person_id: string): void {
  const company = organizationOfBrand(brand.server.identity, brand.id);
  if (company) welcomeColleague(brand.server, company.id, person_id);
}
