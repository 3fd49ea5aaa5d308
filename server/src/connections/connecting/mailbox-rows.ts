/*
 * Turns the brand's IMAP mailboxes into connection rows, so that they can stand in one list beside
 * the connector runtime's own.
 */
import { existsSync } from "node:fs";
import type { ConnectionRow } from "@plenvaro/api/routes/connections/connections";
import type { Brand } from "../../assembly/brand.ts";
import { mail, MAILBOXES_FILE } from "../../mail/feature.ts";

/** The mailboxes with a password, which the mail feature keeps. A brand without any gets no mail stores for this. */
export async function mailboxRows({ id, server }: Brand): Promise<ConnectionRow[]> {
  const brand = server.brands.forWorkspace(id);
  // Looking for the file first keeps a brand without mailboxes from opening the mail feature just
  // to be listed. Accounts on other transports are dropped further down.
  if (!existsSync(brand.pathOf(MAILBOXES_FILE))) return [];
  const { mailboxes } = await brand.use(mail);
  return mailboxes.mailAccounts().flatMap((account): ConnectionRow[] => {
    if (account.transport !== "imap") return [];
    const { connection_id, address, connected_at } = account;
    return [
      {
        id: connection_id,
        service: "email",
        service_label: "邮箱",
        alias: address,
        ownership: "workspace",
        status: "active",
        credential_store: "local",
        data_sources: [],
        identity: { display_name: address },
        connected_at,
      },
    ];
  });
}
