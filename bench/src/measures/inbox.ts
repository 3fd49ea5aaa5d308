import { randomBytes } from "node:crypto";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { SqliteMessageStore, type MessageQuery, type MessageRecord } from "@plenvaro/channels/messages";
import type { Measure } from "../measure.ts";

const PAGE = 50;
const ACCOUNT = "care@brand.example";

export const measures: Measure[] = [
  firstPage("first page of the inbox", { account: ACCOUNT, folder_kind: "inbox" }),
  firstPage("first page of the unclaimed conversations", { claim: "unclaimed" }),
];

function firstPage(name: string, query: MessageQuery): Measure {
  return {
    name: `${name}, 50,000 sealed mails against 500`,
    limit: 3,
    prepare() {
      const root = mkdtempSync(join(tmpdir(), "plenvaro-bench-"));
      const small = filledStore(join(root, "small.sqlite"), 500);
      const large = filledStore(join(root, "large.sqlite"), 50_000);
      const read = (store: SqliteMessageStore): void => {
        const { length } = store.threads({ ...query, limit: PAGE });
        if (length !== PAGE) throw new Error(`the page has ${length} of ${PAGE} conversations`);
      };
      return {
        floor: () => read(small),
        work: () => read(large),
        end() {
          small.close();
          large.close();
          rmSync(root, { recursive: true });
        },
      };
    },
  };
}

function filledStore(dbPath: string, count: number): SqliteMessageStore {
  const store = new SqliteMessageStore({ dbPath, atRestKey: randomBytes(32) });
  store.transaction(() => {
    for (let place = 0; place < count; place += 1) store.put(mail(place));
  });
  return store;
}

/** Three to a conversation. Only the oldest are unclaimed, so a search for them can't stop early by luck. */
function mail(place: number): MessageRecord {
  const date = new Date(Date.UTC(2026, 0, 1, 0, place)).toISOString();
  const conversation = Math.floor(place / 3);
  return {
    id: `msg_${place}`,
    workspace_id: "ws_bench",
    account: ACCOUNT,
    folder: "INBOX",
    folder_kind: "inbox",
    thread_id: `thread_${conversation}`,
    message_id: `<${place}@customer.example>`,
    references: [],
    headers: {},
    from: { email: `customer${conversation}@customer.example` },
    to: [{ email: ACCOUNT }],
    cc: [],
    bcc: [],
    subject: `Order ${conversation}`,
    snippet: "Where is my parcel?",
    text: "Where is my parcel? ".repeat(60),
    has_remote_images: false,
    attachments: [],
    date,
    received_at: date,
    flags: { read: false, starred: false, answered: false, draft: false },
    labels: [],
    route: place < 300 ? "inbox" : "support",
  };
}
