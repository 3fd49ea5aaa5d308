/*
 * Measures the server over real connections: its start, a guarded read, a subscription and two
 * lists of cards. Start and single read race against `BARE_SERVER`, a small program that runs in a
 * process of its own. The other measures come from `withTheYears`, which compares a server with a
 * long history to one with a hundredth of it. HTTP reads go through `read`, which accepts nothing
 * but status 200, and `subscribe` opens a WebSocket of its own.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { Agent, get, type IncomingMessage } from "node:http";
import { join } from "node:path";
import { text } from "node:stream/consumers";
import { WS_BEARER_PREFIX, WS_SUBPROTOCOL } from "@plenvaro/api";
import { cards } from "@plenvaro/server";
import {
  Computer,
  dataOf,
  sample,
  SAMPLE_MODULE,
  startChildServer,
  startTestServer,
  WatchedProcess,
  type InProcessServer,
  type Scope,
} from "@plenvaro/server/testing";
import type { Measure } from "../measure.ts";
import { scoped } from "../scoped.ts";

const READS = 300;
const VISITS = 20;
const OPEN_CARDS = 20;

/** Its arguments are a file, and a query for one row with the id in the path. */
const BARE_SERVER = `
import { DatabaseSync } from "node:sqlite";
import { serve } from "@hono/node-server";
import { Hono } from "hono";
const database = new DatabaseSync(process.argv[1]);
database.exec("PRAGMA journal_mode = WAL");
const find = database.prepare(process.argv[2]);
const app = new Hono().get("/:id", (context) => context.json({ data: find.get(context.req.param("id")) }));
serve({ fetch: app.fetch, hostname: "127.0.0.1", port: 0 }, ({ port }) => console.log("http://127.0.0.1:" + port));
`;

/**
 * Connections are kept open and used again, so repeated reads don't each pay for a new one.
 */
const agent = new Agent({ keepAlive: true });

export const measures: Measure[] = [
  {
    name: "from start to the first healthy answer, against a bare server with one file",
    limit: 4,
    prepare: scoped(async (scope) => {
      const computer = new Computer(scope);
      return {
        async floor() {
          // The file is new and has no tables, so the query reads none: for `/ok` it gives back
          // the word `ok` as the status.
          const bare = await startBareServer(join(computer.home, "bare.sqlite"), "SELECT ? AS status");
          await read(`${bare.url}/ok`);
          await bare.process.kill();
        },
        async work() {
          const program = await computer.serve();
          await read(`${program.url}/v1/health`);
          await program.process.kill();
        },
      };
    }),
  },
  {
    name: "a guarded read of a card, against a bare route that reads its row",
    limit: 2.5,
    prepare: scoped(async (scope) => {
      // The server runs in a child process, as the bare one does, so neither shares an event loop
      // with the client.
      const { url, owner, dataDir } = await startChildServer(scope, { features: [SAMPLE_MODULE] });
      const { id } = await dataOf(owner.post<{ id: string }>("/v1/sample/drafts"));
      // The bare server opens the database of the real one, so both sides read the same row.
      const bare = await startBareServer(join(dataDir, "txn.sqlite"), "SELECT * FROM approvals WHERE id = ?");
      scope.after(() => bare.process.kill());
      // The headers go to both sides, though the bare route never looks at them.
      const readOften = async (address: string): Promise<void> => {
        for (let count = 0; count < READS; count += 1) await read(address, owner.headers);
      };
      return { floor: () => readOften(`${bare.url}/${id}`), work: () => readOften(`${url}/v1/approvals/${id}`) };
    }),
  },
  withTheYears("subscribing", subscribe),
  withTheYears("the card queue", ({ url, owner }) => read(`${url}/v1/approvals`, owner.headers)),
  withTheYears(
    "the first page of past cards",
    ({ url, owner }) => read(`${url}/v1/approvals/past`, owner.headers),
    50_000,
  ),
];

/**
 * With the default, the old server has 20,000 ended cards and 200,000 events, and the young one
 * 200 and 2,000. `ended` should be a multiple of 100, so that the young server gets a whole number
 * of cards.
 */
function withTheYears(what: string, visit: (server: InProcessServer) => Promise<void>, ended = 20_000): Measure {
  const visitOften = async (server: InProcessServer): Promise<void> => {
    for (let count = 0; count < VISITS; count += 1) await visit(server);
  };
  return {
    name: `${what}, with ${(ended * 10).toLocaleString("en")} events and ${ended.toLocaleString("en")} ended cards against a hundredth`,
    limit: 2,
    prepare: scoped(async (scope) => {
      const young = await serverWith(scope, ended / 100);
      const old = await serverWith(scope, ended);
      return { floor: () => visitOften(young), work: () => visitOften(old) };
    }),
  };
}

/** Ten events for each ended card. */
async function serverWith(scope: Scope, endedCards: number): Promise<InProcessServer> {
  const server = await startTestServer(scope, { features: [sample] });
  const propose = () => dataOf(server.owner.post<{ id: string }>("/v1/sample/drafts"));
  const brand = server.inside.brands.forWorkspace(server.owner.workspace_id);
  // One card is proposed in the usual way and serves as the pattern for the ended ones. It stays
  // open itself.
  const card = brand.cards.require((await propose()).id);
  const { runtime } = server.inside.shared(cards).txn;
  runtime.tx(() => {
    // Ended cards are written straight to the store as copies with their own ids, all in one
    // transaction.
    for (let n = 0; n < endedCards; n += 1) runtime.store.putApproval({ ...card, id: `apr_${n}`, state: "applied" });
  });
  for (let n = 0; n < endedCards * 10; n += 1) {
    // The remainder goes round the cards ten times. With 200 cards, events 0, 200, 400 and so on
    // belong to `apr_0`.
    const subject = { type: "approval_item", id: `apr_${n % endedCards}` };
    brand.events.append({ type: "approval.applied", actor: { kind: "system", id: "bench" }, subject, payload: {} });
  }
  // Counting begins at 1 because the pattern card is open already, so 19 more make 20.
  for (let open = 1; open < OPEN_CARDS; open += 1) await propose();
  return server;
}

/** Messages are handled in order, so the answer to the ping says that the subscription stands. */
async function subscribe({ url, owner }: InProcessServer): Promise<void> {
  // The token travels as a second subprotocol, since the standard constructor has no parameter for
  // headers.
  const socket = new WebSocket(`${url}/v1/ws`, [WS_SUBPROTOCOL, WS_BEARER_PREFIX + owner.token]);
  await once(socket, "open");
  // The listener is added before either message is sent, so no answer can slip by. An error ends
  // the wait as well, which would otherwise last until a pong.
  const answered = new Promise<void>((resolve, reject) => {
    socket.addEventListener("message", ({ data }) => {
      const { name } = JSON.parse(data as string) as { name: string };
      if (name === "pong") resolve();
      if (name === "error") reject(new Error(data as string));
    });
  });
  socket.send(JSON.stringify({ op: "subscribe", assignment_id: owner.assignment_id }));
  socket.send(JSON.stringify({ op: "ping" }));
  await answered;
  socket.close();
}

async function startBareServer(file: string, query: string): Promise<{ url: string; process: WatchedProcess }> {
  // This is the child's whole environment, as `spawn` doesn't add the parent's to it. The cache
  // lets later starts load code that an earlier one compiled.
  const env = { NODE_COMPILE_CACHE: join(import.meta.dirname, "../../../node_modules/.cache/compile") };
  // It is killed, and would never get to write its cache.
  const code = `${BARE_SERVER}(await import("node:module")).flushCompileCache();`;
  // With `--eval` there is no script path, so the file becomes `process.argv[1]` and the query
  // `process.argv[2]`.
  const args = ["--input-type=module", "--eval", code, file, query];
  // Code given to `--eval` resolves its imports from the working directory, so this has to be a
  // place from which `hono` can be found.
  const bare = new WatchedProcess(spawn(process.execPath, args, { cwd: import.meta.dirname, env }));
  // The program prints its address once it listens. It asks for port 0, so the system picks a free
  // one and this line is the only way to learn it.
  return { url: await bare.waitForOutput(/(http:\S+)\n/), process: bare };
}

/** Without `fetch`, which costs more than either server and would hide the difference. */
async function read(url: string, headers: Record<string, string> = {}): Promise<void> {
  // `once` also rejects when the request emits an error, so a refused connection fails the
  // measure.
  const [response] = (await once(get(url, { agent, headers }), "response")) as [IncomingMessage];
  // Reading to the end frees the connection for the next request, and gives the error below its
  // text.
  const answer = await text(response);
  if (response.statusCode !== 200) throw new Error(`${url}: ${answer}`);
}
