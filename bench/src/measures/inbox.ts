/*
 * Times one page request against a server holding 500 mails and the same request against one
 * holding 50,000, so that a read whose cost grows with the mailbox shows in the ratio. Both
 * measures share this set-up and differ in their query alone. While preparing, each starts its two
 * servers and fills their stores directly; the timed part is then just the request and the check
 * of its length.
 */
import type { MessageRecord } from "@plenvaro/channels/messages";
import { mail as mailFeature } from "@plenvaro/server";
import { dataOf, startTestServer, type Person, type Scope } from "@plenvaro/server/testing";
import type { Measure } from "../measure.ts";
import { scoped } from "../scoped.ts";

const PAGE = 50;
const ACCOUNT = "care@brand.example";

export const measures: Measure[] = [
  firstPage("first page of the inbox", `account=${ACCOUNT}&folder_kind=inbox`),
  firstPage("first page of the unclaimed conversations", "claim=unclaimed"),
];

function firstPage(name: string, query: string): Measure {
  const read = async (owner: Person): Promise<void> => {
    const { threads } = await dataOf(owner.get<{ threads: unknown[] }>(`/v1/messages?${query}&limit=${PAGE}`));
    // A short page would make the timing worthless, so it fails the run. Even the small server can
    // fill one: 500 mails make 167 conversations, and the 300 oldest mails make 100 with the route
    // "inbox", whatever the count.
    if (threads.length !== PAGE) throw new Error(`the page has ${threads.length} of ${PAGE} conversations`);
  };
  return {
    name: `${name}, 50,000 sealed mails against 500`,
    limit: 3,
    prepare: scoped(async (scope) => {
      // The awaits run in order, so the small server is full before the large one starts.
      const [small, large] = [await ownerWith(scope, 500), await ownerWith(scope, 50_000)];
      return { floor: () => read(small), work: () => read(large) };
    }),
  };
}

async function ownerWith(scope: Scope, count: number): Promise<Person> {
  const { owner, inside } = await startTestServer(scope);
  const { messages } = await inside.brands.forWorkspace(owner.workspace_id).use(mailFeature);
  // One transaction holds all the puts, which spares a commit for each mail.
  messages.transaction(() => {
    for (let place = 0; place < count; place += 1) messages.put(mail(place));
  });
  return owner;
}

/** Three to a conversation. Only the oldest are unclaimed, so a search for them can't stop early by luck. */
function mail(place: number): MessageRecord {
  // The place counts minutes, and Date.UTC carries the overflow: place 61 becomes 01:01 on the
  // first day. A higher place is thus a newer mail.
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
