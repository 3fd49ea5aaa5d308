/*
 * Binds the directory functions to one server, so that callers pass only an actor, ids and
 * details. Two things live as long as the returned object: the list of change listeners and the
 * brandReaders object that other features fill in. Most methods just delegate; update also
 * compares the company before and after, then tells the listeners.
 */
import type { CompanyDetails, Organization, OrganizationsPort } from "@plenvaro/api";
import type { Server } from "../../assembly/server.ts";
import { addBrand, brandRows, switchBrand, type BrandReaders } from "./brands.ts";
import { createCompany, listCompanies, memberRows, migrate, updateCompany } from "./companies.ts";
import { companyKey } from "./company-key.ts";
import { modeOfBrand, settleModes, type OrganizationMode, type SettledMode } from "./modes.ts";

/** What `server.shared(organizations)` gives. */
export interface Organizations extends OrganizationsPort {
  /** Puts a brand that has no company under a new one. Gives the brand's company either way. */
  migrate(input: { workspace_id: string } & CompanyDetails): Organization;
  settleModes(): SettledMode[];
  /** The mode of a brand's company. */
  modeOfSync(workspace_id: string): OrganizationMode;
  /** For whatever announces the company to others. */
  onCompanyChanged(listener: (change: CompanyChange) => void): void;
  /**
   * The same object is handed to each brand listing, so a reader assigned later is picked up. Set
   * its properties; the object itself is not replaced.
   */
  readonly brandReaders: BrandReaders;
}

export interface CompanyChange {
  org_id: string;
  by: string;
  /**
   * The value after the update, whether or not the update changed it.
   */
  discoverable: boolean;
  /** Other installations would now take it for another company. */
  key_changed: boolean;
}

export function createOrganizations(server: Server): Organizations {
  const { identity } = server;
  const listeners: ((change: CompanyChange) => void)[] = [];
  const brandReaders: BrandReaders = {};
  return {
    brandReaders,
    list: (actor) => listCompanies(identity, actor),
    create: (actor, details) => createCompany(server, actor, details),
    update(actor, org_id, details) {
      const { before, view } = updateCompany(identity, actor, org_id, details);
      const key_changed = companyKey(before) !== companyKey(view);
      const change = { org_id, by: actor.person_id, discoverable: view.discoverable, key_changed };
      // Listeners run synchronously in the order they registered, after the update and before the
      // view is returned. They are called even if nothing changed, so each must judge from the
      // change whether to act.
      for (const listener of listeners) listener(change);
      return view;
    },
    members: (actor, org_id) => memberRows(identity, actor, org_id),
    brands: (actor, org_id) => brandRows({ server, readers: brandReaders }, actor, org_id),
    addBrand: (actor, org_id, { name }) => addBrand({ server, readers: brandReaders }, actor, org_id, name),
    switchBrand: (actor, org_id, workspace_id) => switchBrand(identity, actor, org_id, workspace_id),
    migrate: (input) => migrate(server, input),
    settleModes: () => settleModes(server),
    modeOfSync: (workspace_id) => modeOfBrand(identity, workspace_id),
    onCompanyChanged: (listener) => void listeners.push(listener),
  };
}
