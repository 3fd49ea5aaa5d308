import {
  GmailConnectorMailer,
  GmailConnectorMailSource,
  GmailMailboxState,
  type GmailRun,
} from "@plenvaro/channels/gmail";
import type { Brand } from "../../assembly/brand.ts";
import { mail } from "../../mail/feature.ts";
import type { ConnectorMailbox } from "../../mail/slots.ts";
import { connections } from "../feature.ts";
import { openConnectionsFile } from "../connections-file.ts";
import { rememberingSummaries } from "./remembered-summaries.ts";

interface OpenMailbox extends ConnectorMailbox {
  run: GmailRun;
}

/** How much of the stored mail is known from the start. The rest would only be fetched once more. */
const KNOWN_MAILS = 5_000;

/** What has been opened lasts as long as the process: it remembers which mails were handed on. */
const opened = new WeakMap<Brand["server"], Map<string, OpenMailbox>>();

/** The brand's Gmail accounts, also one that has to be authorised again: its mail stays where it is. */
export function gmailMailboxesOf({ id, server }: Brand): OpenMailbox[] {
  // The brand that an earlier feature hands in knows only that feature's files.
  const brand = server.brands.forWorkspace(id);
  const rows = openConnectionsFile(brand)
    .read()
    .rows.filter(({ service, ownership }) => service === "gmail" && ownership === "workspace");
  const byAddress = new Map<string, OpenMailbox>();
  // An account may have been connected twice, and its mail is to be read once.
  for (const { id: connection_id, identity, connected_at } of rows.toSorted(workingFirst)) {
    const address = identity?.display_name?.toLowerCase();
    if (address && !byAddress.has(address)) {
      byAddress.set(address, mailboxOf(brand, { connection_id, address, connected_at }));
    }
  }
  return [...byAddress.values()];
}

function workingFirst(a: { status: string }, b: { status: string }): number {
  return Number(b.status === "active") - Number(a.status === "active");
}

function mailboxOf(
  { id, server }: Brand,
  facts: Pick<ConnectorMailbox, "connection_id" | "address" | "connected_at">,
): OpenMailbox {
  const known = opened.get(server) ?? new Map<string, OpenMailbox>();
  opened.set(server, known);
  const key = `${id}/${facts.connection_id}/${facts.address}`;
  const open = known.get(key) ?? openMailbox(() => server.brands.forWorkspace(id), facts);
  known.set(key, open);
  return open;
}

/** `brandNow`, since the brand may be closed and opened again. */
function openMailbox(
  brandNow: () => Brand,
  facts: Pick<ConnectorMailbox, "connection_id" | "address" | "connected_at">,
): OpenMailbox {
  const { connection_id, address } = facts;
  const state = new GmailMailboxState();
  const now = (): number => Date.parse(brandNow().clock.now());
  const run = rememberingSummaries(async (action, input) =>
    (await brandNow().use(connections)).gmailRun(connection_id)(action, input),
  );
  const storedUids = async (): Promise<number[]> => {
    const { messages } = await brandNow().use(mail);
    return messages.list({ account: address, limit: KNOWN_MAILS }).flatMap(({ uid }) => uid ?? []);
  };
  return {
    ...facts,
    run,
    mailer: new GmailConnectorMailer({ address, run, now, threads: state.threads }),
    sourceOf: (folder) => new GmailConnectorMailSource({ run, folder, state, now, known: storedUids }),
  };
}
