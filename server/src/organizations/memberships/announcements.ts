/*
 * Tells the local network which companies on this server can be found. The announcing begins once
 * the server listens, and on a loopback host it doesn't begin at all. After that, a change to a
 * company sends the whole list anew.
 */
import { cutCharacters } from "@plenvaro/contracts/cut-text";
import type { Server } from "../../assembly/server.ts";
import { isLoopbackHost } from "../../program/login-mode.ts";
import { companyKey } from "../directory/company-key.ts";
import { organizations } from "../feature.ts";
import type { LocalNetwork } from "./local-network.ts";

/** One entry of a TXT record holds 255 bytes. */
const LABEL_LENGTH = 50;

/** Keeps the discoverable companies announced, on a server that others can reach. */
export function announceCompanies(server: Server, network: () => LocalNetwork): void {
  server.onListening(({ host, port }) => {
    if (isLoopbackHost(host)) return;
    const announce = (): void => {
      const companies = server.identity.listOrganizations().filter(({ discoverable }) => discoverable);
      const announcements = companies.map((company) => ({
        peer_id: company.id,
        label: cutCharacters(company.legal_name, LABEL_LENGTH),
        company_key: companyKey(company),
        port,
      }));
      // Not awaited, and a failure is only reported, so changing a company doesn't hang on the
      // network. An empty list is sent too, as when the last company stops being discoverable.
      network()
        .announce(announcements)
        .catch((error: unknown) => server.report("announcing on the local network", error));
    };
    server.shared(organizations).onCompanyChanged(announce);
    announce();
  });
}
